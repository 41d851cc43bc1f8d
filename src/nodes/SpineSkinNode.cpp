#include "nodes/SpineSkinNode.h"

#include "nodes/SpineNode.h"
#include "scene/OtherNode.h"

namespace Plotvane::Scene2DNodes {

void SpineSkinNode::Register(NodeKinds& kinds) {
  kinds.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SpineSkinNode+Description",
      {.createNode = [](auto& description, auto&) { return std::make_unique<SpineSkinNode>(description); }});
}

void SpineSkinNode::SetActive(bool value) {
  Node::SetActive(value);
  SpineNode* target = value ? FindOther<SpineNode>(*this, description.spineID) : nullptr;
  if (target) target->SetSkin(description.skin);
}

}  // namespace Plotvane::Scene2DNodes
