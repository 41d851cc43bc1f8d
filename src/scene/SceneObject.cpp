#include "scene/SceneObject.h"

#include <cmath>

namespace Plotvane {

void ObjectRootNode::ResetTransform() {
  ResetTransition();
  TransformNode::ResetTransform();
}

void ObjectRootNode::ResetTransition() {
  transitionOffset = {};
  transitionScale = {1, 1};
}

Affine ObjectRootNode::Placed() const {
  return Affine::Translation(transitionOffset) * TransformNode::Placed() * Affine::Scaling(transitionScale);
}

void SceneObject::Show(bool isShown) {
  imposter.reset();
  root.SetActive(isShown);
}

void SceneObject::MoveTowards(const Placement& target, float way, bool arrives) {
  root.position = {std::lerp(placement.x, target.x, way), std::lerp(placement.y, target.y, way)};
  root.scale = std::lerp(placement.scale, target.scale, way);
  if (arrives) placement = target;
}

}  // namespace Plotvane
