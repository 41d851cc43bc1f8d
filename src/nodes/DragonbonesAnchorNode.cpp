#include "nodes/DragonbonesAnchorNode.h"

#include <cmath>

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {

void DragonbonesAnchorNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.DragonbonesAnchorNode+Description",
                            {.createNode = [](auto& description, auto&) {
                              return std::make_unique<DragonbonesAnchorNode>(description);
                            }});
}

DragonbonesAnchorNode::DragonbonesAnchorNode(const Description& description)
    : dragonbonesID(description.dragonbonesID), bone(description.bone) {
  scale = description.scale;
}

DragonbonesNode* DragonbonesAnchorNode::FindCharacter() const {
  return FindInSameObject<DragonbonesNode>(*this, dragonbonesID);
}

const SceneLayer* DragonbonesAnchorNode::GetLayer() const {
  const DragonbonesNode* character = FindCharacter();
  return character ? character->layer : nullptr;
}

Vec2 DragonbonesAnchorNode::GetWorldPosition() const {
  const DragonbonesNode* character = FindCharacter();
  return character ? character->GetBonePosition(bone) : Vec2{};
}

float DragonbonesAnchorNode::GetWorldScale() const {
  const SceneLayer* layer = GetLayer();
  if (!layer) return 1;
  const Affine objectToWorld = parent->Root().LocalToWorld(*layer);
  return std::hypot(objectToWorld.a, objectToWorld.b);
}

}  // namespace Plotvane::Scene2DNodes
