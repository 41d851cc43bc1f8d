#include "nodes/SpineSkinNode.h"

#include "nodes/SpineNode.h"

namespace Plotvane::Scene2DNodes {

void SpineSkinNode::Register(NodeKinds& kinds) {
  kinds.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SpineSkinNode+Description",
      {.createNode = [](auto& description, auto&) { return std::make_unique<SpineSkinNode>(description); }});
}

void SpineSkinNode::SetActive(bool value) {
  Node::SetActive(value);
  auto* target = value ? dynamic_cast<SpineNode*>(parent->Root().FindNode(description.spineID)) : nullptr;
  if (target) target->SetSkin(description.skin);
}

}  // namespace Plotvane::Scene2DNodes
