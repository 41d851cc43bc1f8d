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
    : target(description.dragonbonesID), bone(description.bone) {
  scale = description.scale;
}

const SceneLayer* DragonbonesAnchorNode::GetLayer() const {
  const DragonbonesNode* character = FindInSameObject<DragonbonesNode>(*this, target);
  return character ? character->layer : nullptr;
}

Vec2 DragonbonesAnchorNode::GetWorldPosition() const {
  const DragonbonesNode* character = FindInSameObject<DragonbonesNode>(*this, target);
  return character ? character->GetBonePosition(bone) : Vec2{};
}

float DragonbonesAnchorNode::GetWorldScale() const {
  const SceneLayer* layer = GetLayer();
  if (!layer) return 1;
  // That of the whole object, so that a camera sent here shows it in the size in which it stands in the
  // scene.
  const Affine toWorld = parent->Root().ToWorld(*layer);
  return std::hypot(toWorld.a, toWorld.b);
}

}  // namespace Plotvane::Scene2DNodes
