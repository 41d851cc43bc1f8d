/*
 * Applies a skin on each activation, by looking up a `SpineNode` by its ID and calling its
 * `SetSkin`.
 */
#include "nodes/SpineSkinNode.h"

#include "nodes/SpineNode.h"
#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {

void SpineSkinNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SpineSkinNode+Description",
      {.createNode = [](auto& description, auto&) { return std::make_unique<SpineSkinNode>(description); }});
}

void SpineSkinNode::SetActive(bool value) {
  Node::SetActive(value);
  // Deactivating this node leaves the character's skin as it is; the previous one isn't restored.
  if (!value) return;
  SpineNode* const character = FindInSameObject<SpineNode>(*this, description.spineID);
  if (character) character->SetSkin(description.skin);
}

}  // namespace Plotvane::Scene2DNodes
