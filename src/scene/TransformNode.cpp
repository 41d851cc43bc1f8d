/*
 * Implements a scene container as a recursive tree. Drawing, updates, hit tests, colors and
 * visibility pass down through the owned children, while the searches for the root, the camera and
 * the world transform climb the `parent` links that `AddChild` sets. While drawing, each container
 * multiplies its local transform onto the one it receives. A child without a layer takes part in
 * every layer, so that its own descendants can decide.
 */
#include "scene/TransformNode.h"

#include <algorithm>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

// Rotation and flip aren't part of the description, so they keep their defaults.
std::unique_ptr<Node> CreateTransformNode(const TransformNode::Description& description, const NodeContext&) {
  auto node = std::make_unique<TransformNode>();
  node->position = {description.x, description.y};
  node->scale = description.scale;
  return node;
}

// Returns the children of all variants; the variables don't filter them here.
NodeDescriptions GetChildDescriptions(const TransformNode::Description& description, const ObjectVariables&) {
  return description.children;
}

/// Applies an updated description to an existing node and its children. Returns false if a child can't be
/// updated: the object must be rebuilt then.
bool UpdateTransformNode(const TransformNode::Description& previous,
                         const TransformNode::Description& updated, Node* node,
                         const NodeFactories& factories) {
  if (auto* container = dynamic_cast<TransformNode*>(node))
    container->ApplyTransformChanges(previous, updated);
  const auto updateChild = [&](const NodeDescriptionPtr& previousChild, const NodeDescriptionPtr& newChild) {
    return factories.TryUpdateChild(previousChild, newChild, node);
  };
  // Stops at the first child that can't be updated. The transform and earlier children have
  // already changed by then, so after false the node is only partly updated.
  return std::ranges::equal(previous.children, updated.children, updateChild);
}

}  // namespace

void TransformNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.TransformNode+Description",
                            {.createNode = CreateTransformNode,
                             .getChildDescriptions = GetChildDescriptions,
                             .update = UpdateTransformNode});
}

// Resets to the origin and scale 1, not to the placement in the description.
void TransformNode::ResetTransform() {
  position = {};
  rotation = 0;
  scale = 1;
  flipX = false;
}

// `child` must not be null. The returned reference stays valid when the vector grows, because the
// nodes themselves don't move.
Node& TransformNode::AddChild(std::unique_ptr<Node> child) {
  child->parent = this;
  return *children.emplace_back(std::move(child));
}

void TransformNode::HideAllExcept(std::span<const Node* const> visibleChildren) {
  for (const auto& child : children) {
    const bool staysVisible = std::ranges::find(visibleChildren, child.get()) != visibleChildren.end();
    if (staysVisible || !child->IsActive()) continue;
    // `ShowChild` activates just the child itself, so the descendants stay hidden until they are
    // selected again.
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->HideDescendants();
    child->SetActive(false);
  }
}

void TransformNode::HideDescendants() {
  for (const auto& child : children) {
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->HideDescendants();
    child->SetActive(false);
  }
}

void TransformNode::PruneChildren(const std::set<std::string>& idsToKeep) {
  // Destroys the removed nodes, so pointers to them become invalid. Erasing first limits the
  // recursion to the remaining containers.
  std::erase_if(children, [&](const auto& child) { return !idsToKeep.contains(child->id); });
  for (const auto& child : children) {
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->PruneChildren(idsToKeep);
  }
}

Node* TransformNode::FindChild(std::string_view id) const {
  // Nodes without an id must not match an empty search.
  if (id.empty()) return nullptr;
  for (const auto& child : children) {
    if (child->id == id) return child.get();
  }
  return nullptr;
}

// Searches depth-first and returns the first match if ids repeat. Containers compare their own id
// in the recursive call, so the loop compares just the other nodes.
Node* TransformNode::FindNode(std::string_view id) {
  if (id.empty()) return nullptr;
  if (this->id == id) return this;
  for (const auto& child : children) {
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) {
      if (Node* found = container->FindNode(id)) return found;
    } else if (child->id == id) {
      return child.get();
    }
  }
  return nullptr;
}

TransformNode& TransformNode::Root() {
  return parent ? parent->Root() : *this;
}

const SceneLayer* TransformNode::FindSceneLayer(std::string_view name) const {
  const SceneCamera* camera = FindCamera();
  return camera ? camera->FindLayer(name) : nullptr;
}

Affine TransformNode::LocalToWorld(const SceneLayer& layer) const {
  // The right factor applies first: in a root at x = 100 with scale 2, a child at x = 10 lands at
  // 100 + 2 * 10 = 120.
  return parent ? parent->LocalToWorld(layer) * LocalTransform() : LocalTransform();
}

Affine TransformNode::LocalTransform() const {
  // A flip negates the horizontal scale alone, mirroring the children around this node's origin:
  // scale 2 becomes (-2, 2).
  return Affine::FromPositionRotationScale(position, rotation * RadiansPerDegree,
                                           {flipX ? -scale : scale, scale});
}

void TransformNode::ApplyLayerColor(const SceneLayer& tintedLayer, const Tint& combinedTint) {
  for (const auto& child : children) {
    // A child on another layer is skipped with its whole subtree.
    const bool isAffected = !child->layer || child->layer == &tintedLayer;
    if (isAffected) child->ApplyLayerColor(tintedLayer, combinedTint);
  }
}

void TransformNode::Animate(const std::string& animation, float progress) {
  for (const auto& child : children) child->Animate(animation, progress);
}

void TransformNode::SetVariables(const ObjectVariables& variables) {
  for (const auto& child : children) child->SetVariables(variables);
}

std::optional<Rect> TransformNode::GetBounds() const {
  // Starts without a value rather than with an empty rectangle, which would pull the origin into
  // the union.
  std::optional<Rect> bounds;
  for (const auto& child : children) {
    if (!child->IsActive()) continue;
    const std::optional<Rect> childBounds = child->GetBounds();
    if (childBounds) bounds = bounds ? bounds->Unite(*childBounds) : *childBounds;
  }
  return bounds;
}

bool TransformNode::HitTest(Vec2 worldPosition) {
  for (const auto& child : children) {
    // The position is passed on in world coordinates, without applying this node's transform.
    if (child->IsActive() && child->HitTest(worldPosition)) return true;
  }
  return false;
}

void TransformNode::Update(float seconds) {
  // Time stands still for the whole subtree while this container is inactive.
  if (!IsActive()) return;
  for (const auto& child : children) child->Update(seconds);
}

bool TransformNode::NeedsFloatRenderTarget() const {
  return std::ranges::any_of(
      children, [](const auto& child) { return child->IsActive() && child->NeedsFloatRenderTarget(); });
}

void TransformNode::Draw(Painter& painter, const SceneLayer& drawnLayer, const Affine& parentToWorld) const {
  const Affine nodeToWorld = parentToWorld * LocalTransform();
  for (const auto& child : children) {
    const bool isOnLayer = !child->layer || child->layer == &drawnLayer;
    if (isOnLayer && child->IsActive()) child->Draw(painter, drawnLayer, nodeToWorld);
  }
}

void TransformNode::UpdateEffectiveVisibility(bool isVisible) {
  // The children were already notified when this container became invisible.
  if (!isVisible && !wasVisible) return;
  Node::UpdateEffectiveVisibility(isVisible);
  // A child counts as visible only if it and its containers are active. Children are notified
  // again even if this container was already visible, because their own active state may differ.
  for (const auto& child : children) child->UpdateEffectiveVisibility(isVisible && child->IsActive());
}

}  // namespace Plotvane::Scene2DNodes
