#include "scene/AnchorNode.h"

#include <cmath>

namespace Plotvane::Scene2DNodes {

Vec2 AnchorNode::GetWorldPosition() const {
  return layer ? ToWorld(*layer).Apply({}) : Vec2{};
}

float AnchorNode::GetWorldScale() const {
  if (!layer) return 1;
  const Affine toWorld = ToWorld(*layer);
  return std::hypot(toWorld.a, toWorld.b);
}

}  // namespace Plotvane::Scene2DNodes
