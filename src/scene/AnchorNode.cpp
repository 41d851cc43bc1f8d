#include "scene/AnchorNode.h"

#include <cmath>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

namespace {

std::unique_ptr<Node> CreateAnchorNode(const AnchorNode::Description& description,
                                       const NodeContext& context) {
  auto node = std::make_unique<AnchorNode>();
  node->position = {description.x, description.y};
  node->scale = description.scale;
  return context.AssignLayerOrDiscardIfMissing(description.layer, std::move(node));
}

/// Returns false if the node must be created again because its layer has changed.
bool UpdateAnchorNode(const AnchorNode::Description& previous, const AnchorNode::Description& updated,
                      Node* node, const NodeFactories&) {
  if (previous.layer != updated.layer) return false;
  if (auto* anchor = dynamic_cast<AnchorNode*>(node)) anchor->ApplyTransformChanges(previous, updated);
  return true;
}

}  // namespace

void AnchorNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.AnchorNode+Description",
                            {.createNode = CreateAnchorNode, .update = UpdateAnchorNode});
}

Vec2 AnchorNode::GetWorldPosition() const {
  return layer ? LocalToWorld(*layer).Apply({}) : Vec2{};
}

float AnchorNode::GetWorldScale() const {
  if (!layer) return 1;
  const Affine anchorToWorld = LocalToWorld(*layer);
  return std::hypot(anchorToWorld.a, anchorToWorld.b);
}

}  // namespace Plotvane::Scene2DNodes
