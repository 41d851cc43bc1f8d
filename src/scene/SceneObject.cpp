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

Affine ObjectRootNode::LocalTransform() const {
  return Affine::Translation(transitionOffset) * TransformNode::LocalTransform() *
         Affine::Scaling(transitionScale);
}

void SceneObject::SetVisible(bool visible) {
  imposter.reset();
  root.SetActive(visible);
}

void SceneObject::HideUntilAdded() {
  SetVisible(false);
  isAdded = false;
}

void SceneObject::ResetProperties() {
  root.ResetTransform();
  placement = {};
  variables.clear();
  tint.Set({});
  clickTarget.reset();
}

void SceneObject::MoveTowards(const Placement& target, float progress, bool isFinalStep) {
  root.position = {std::lerp(placement.x, target.x, progress), std::lerp(placement.y, target.y, progress)};
  root.scale = std::lerp(placement.scale, target.scale, progress);
  if (isFinalStep) placement = target;
}

}  // namespace Plotvane
