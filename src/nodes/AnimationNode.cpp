#include "nodes/AnimationNode.h"

#include "nodes/SpineNode.h"
#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {

void AnimationNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.AnimationNode+Description",
      {.createNode = [](auto& description, auto&) { return std::make_unique<AnimationNode>(description); }});
}

void AnimationNode::SetActive(bool value) {
  Node::SetActive(value);
  if (!value) return;
  SpineNode* const character = FindInSameObject<SpineNode>(*this, description.targetID);
  if (!character) return;
  character->PlayAnimation(description.animation, description.track, description.speed, description.mix,
                           description.loop);
}

}  // namespace Plotvane::Scene2DNodes
