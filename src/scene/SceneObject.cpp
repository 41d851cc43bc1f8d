#include "scene/SceneObject.h"

namespace Plotvane {

void ObjectRootNode::ResetTransform() {
  TransformNode::ResetTransform();
  transitionOffset = {};
  transitionScale = {1, 1};
}

Affine ObjectRootNode::Placed() const {
  return Affine::Translation(transitionOffset) * TransformNode::Placed() * Affine::Scaling(transitionScale);
}

}  // namespace Plotvane
