#include "scene/TransformNode.h"

#include <algorithm>
#include <numbers>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

void TransformNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.TransformNode+Description",
      {
          .createNode =
              [](auto& description, auto&) {
                auto node = std::make_unique<TransformNode>();
                node->position = {description.x, description.y};
                node->scale = description.scale;
                return node;
              },
          .getChildDescriptions = [](auto& description, auto&) { return description.children; },
          .update =
              [](auto& old, auto& now, Node* node, auto& factories) {
                if (auto* placed = dynamic_cast<TransformNode*>(node)) placed->Follow(old, now);
                return std::ranges::equal(old.children, now.children, [&](const auto& a, const auto& b) {
                  return factories.UpdateChild(a, b, node);
                });
              },
      });
}

void TransformNode::ResetTransform() {
  position = {};
  rotation = 0;
  scale = 1;
  flipX = false;
}

Node& TransformNode::AddChild(std::unique_ptr<Node> child) {
  child->parent = this;
  return *children.emplace_back(std::move(child));
}

void TransformNode::HideOthers(std::span<const Node* const> named) {
  for (const auto& child : children) {
    if (!child->IsActive() || std::ranges::find(named, child.get()) != named.end()) continue;
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->HideAll();
    child->SetActive(false);
  }
}

void TransformNode::HideAll() {
  for (const auto& child : children) {
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->HideAll();
    child->SetActive(false);
  }
}

void TransformNode::PruneChildren(const std::set<std::string>& keep) {
  std::erase_if(children, [&](const auto& child) { return !keep.contains(child->id); });
  for (const auto& child : children) {
    if (auto* container = dynamic_cast<TransformNode*>(child.get())) container->PruneChildren(keep);
  }
}

Node* TransformNode::FindChild(std::string_view id) const {
  if (id.empty()) return nullptr;
  for (const auto& child : children) {
    if (child->id == id) return child.get();
  }
  return nullptr;
}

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

const SceneLayer* TransformNode::FindLayer(std::string_view name) const {
  const SceneCamera* camera = Camera();
  return camera ? camera->FindLayer(name) : nullptr;
}

Affine TransformNode::ToWorld(const SceneLayer& layer) const {
  return parent ? parent->ToWorld(layer) * Placed() : Placed();
}

Affine TransformNode::Placed() const {
  constexpr float radiansPerDegree = std::numbers::pi_v<float> / 180;
  return Affine::Placement(position, rotation * radiansPerDegree, {flipX ? -scale : scale, scale});
}

void TransformNode::ApplyLayerColor(const SceneLayer& changed, const Tint& tint) {
  for (const auto& child : children) {
    if (!child->layer || child->layer == &changed) child->ApplyLayerColor(changed, tint);
  }
}

void TransformNode::Animate(const std::string& animation, float progress) {
  for (const auto& child : children) child->Animate(animation, progress);
}

void TransformNode::SetVariables(const ObjectVariables& variables) {
  for (const auto& child : children) child->SetVariables(variables);
}

std::optional<Rect> TransformNode::GetBounds() const {
  std::optional<Rect> all;
  for (const auto& child : children) {
    const std::optional<Rect> box = child->IsActive() ? child->GetBounds() : std::nullopt;
    if (box) all = all ? all->Unite(*box) : *box;
  }
  return all;
}

bool TransformNode::HitTest(Vec2 point) {
  for (const auto& child : children) {
    if (child->IsActive() && child->HitTest(point)) return true;
  }
  return false;
}

void TransformNode::Update(float seconds) {
  if (!IsActive()) return;
  for (const auto& child : children) child->Update(seconds);
}

bool TransformNode::NeedsFloatTarget() const {
  return std::ranges::any_of(
      children, [](const auto& child) { return child->IsActive() && child->NeedsFloatTarget(); });
}

void TransformNode::Draw(Painter& painter, const SceneLayer& drawn, const Affine& toWorld) const {
  const Affine inner = toWorld * Placed();
  for (const auto& child : children) {
    if (child->IsActive() && (!child->layer || child->layer == &drawn)) child->Draw(painter, drawn, inner);
  }
}

void TransformNode::UpdateVisibility(bool isVisible) {
  // What lies in a hidden container has been told when that was hidden.
  if (!isVisible && !wasVisible) return;
  Node::UpdateVisibility(isVisible);
  for (const auto& child : children) child->UpdateVisibility(isVisible && child->IsActive());
}

}  // namespace Plotvane::Scene2DNodes
