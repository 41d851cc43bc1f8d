#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons {
namespace {

bool IgnoresParentScale(InheritMode inheritMode) {
  return inheritMode == InheritMode::NoScale || inheritMode == InheritMode::NoScaleOrReflection;
}

/// Returns the parent's scale without its rotation: a transform that stretches along the parent's x axis and
/// perpendicular to it.
Affine ScaleWithoutRotation(const Affine& parent) {
  const float along = Length(AxisX(parent));
  if (along == 0) return {0, 0, 0, Length(AxisY(parent)), 0, 0};
  const float across = std::abs(Determinant(parent)) / along;
  // Return along * x * x^T + across * y * y^T. This matrix scales by `along` in the direction of the unit
  // vector x, and by `across` in the direction of y, which is perpendicular to x.
  const Vec2 x = AxisX(parent) * (1 / along);
  const float shear = (along - across) * x.x * x.y;
  return {along * x.x * x.x + across * x.y * x.y, shear, shear, along * x.y * x.y + across * x.x * x.x, 0, 0};
}

/// Returns the axes of a bone that inherits the rotation of its parent, but not its scale. `degrees` is the
/// bone's own rotation.
Affine RotationWithoutScale(const Affine& parent, float degrees, bool keepsReflection) {
  const Vec2 direction = UnitVector(degrees);
  Vec2 x = TransformDirection(parent, direction);
  const float length = Length(x);
  x = length > 0 ? x * (1 / length) : direction;
  const float sign = keepsReflection && Determinant(parent) < 0 ? -1.0F : 1.0F;
  return {x.x, x.y, -x.y * sign, x.x * sign, 0, 0};
}

/// Sets the rotation, scale and shear of a pose from a transform. Mirroring the x axis is equivalent to
/// mirroring the y axis and rotating by 180 degrees. Of these two solutions, use the one in which
/// `pose.scaleX` keeps its sign.
void DecomposeAxes(const Affine& axes, BonePose& pose) {
  Vec2 x = AxisX(axes), y = AxisY(axes);
  const bool isXMirrored = pose.scaleX < 0;
  pose.scaleX = Length(x);
  if (isXMirrored) {
    pose.scaleX = -pose.scaleX;
    x = x * -1;
  }
  pose.scaleY = Length(y);
  const bool isYMirrored = x.x * y.y - x.y * y.x < 0;
  if (isYMirrored) {
    pose.scaleY = -pose.scaleY;
    y = y * -1;
  }
  pose.rotation = AngleOf(x);
  // The shear is the angle between the axes minus 90 degrees.
  pose.shearX = 0;
  pose.shearY = WrapDegrees(AngleOf(y) - pose.rotation - 90);
}

/// Sets the rotation, scale and shear of a bone that inherits the rotation of its parent, but not its scale.
/// `toParent` is the inverse of `parent`.
void DecomposeWithoutParentScale(const Affine& transform, const Affine& parent, const Affine& toParent,
                                 bool keepsReflection, BonePose& pose) {
  // A negative `scaleX` reverses the x axis.
  const Vec2 direction = AxisX(transform) * (pose.scaleX < 0 ? -1.0F : 1.0F);
  const float rotation = AngleOf(TransformDirection(toParent, direction));
  const std::optional<Affine> toRotatedAxes =
      RotationWithoutScale(parent, rotation, keepsReflection).Inverse();
  if (!toRotatedAxes) return;
  DecomposeAxes(*toRotatedAxes * transform, pose);
  pose.rotation += rotation;
}

}  // namespace

Affine ComputeAxes(const BonePose& pose) {
  const Vec2 x = UnitVector(pose.rotation + pose.shearX) * pose.scaleX;
  const Vec2 y = UnitVector(pose.rotation + 90 + pose.shearY) * pose.scaleY;
  return {x.x, x.y, y.x, y.y, 0, 0};
}

Vec2 TransformDirection(const Affine& transform, Vec2 vector) {
  return {transform.a * vector.x + transform.c * vector.y, transform.b * vector.x + transform.d * vector.y};
}

Affine InheritedTransform(const Bone& bone, const Affine& parent) {
  Affine inherited = parent;
  if (bone.inheritMode == InheritMode::Nothing) inherited = {};
  if (bone.inheritMode == InheritMode::NoRotation) inherited = ScaleWithoutRotation(parent);
  const float scale = Length(AxisX(parent));
  if (IgnoresParentScale(bone.inheritMode) && scale > 0)
    inherited = Affine::Scaling({1 / scale, 1 / scale}) * parent;
  inherited.x = parent.x;
  inherited.y = parent.y;
  return inherited;
}

// Computes the transform from bone space to skeleton space: combines the bone's pose with its parent's
// transform.
Affine ComputeTransform(const Bone& bone, const Affine& parent, const BonePose& pose) {
  Affine transform;
  if (IgnoresParentScale(bone.inheritMode)) {
    // `RotationWithoutScale` already includes the bone's own rotation.
    BonePose unrotated = pose;
    unrotated.rotation = 0;
    const bool keepsReflection = bone.inheritMode == InheritMode::NoScale;
    transform = RotationWithoutScale(parent, pose.rotation, keepsReflection) * ComputeAxes(unrotated);
  } else {
    Affine inherited = InheritedTransform(bone, parent);
    inherited.x = inherited.y = 0;
    transform = inherited * ComputeAxes(pose);
  }
  const Vec2 position = bone.inheritsPosition ? parent.Apply({pose.x, pose.y}) : Vec2{pose.x, pose.y};
  transform.x = position.x;
  transform.y = position.y;
  return transform;
}

// The inverse of `ComputeTransform`: computes the pose of a bone, relative to its parent, from its transform.
BonePose ComputePose(const Bone& bone, const Affine& parent, const Affine& transform,
                     const BonePose& previous) {
  BonePose pose = previous;
  const std::optional<Affine> toParent = parent.Inverse();
  if (!toParent) return pose;
  const Vec2 position{transform.x, transform.y};
  const Vec2 localPosition = bone.inheritsPosition ? toParent->Apply(position) : position;
  pose.x = localPosition.x;
  pose.y = localPosition.y;

  if (IgnoresParentScale(bone.inheritMode)) {
    const bool keepsReflection = bone.inheritMode == InheritMode::NoScale;
    DecomposeWithoutParentScale(transform, parent, *toParent, keepsReflection, pose);
  } else if (const std::optional<Affine> toInherited = InheritedTransform(bone, parent).Inverse()) {
    DecomposeAxes(*toInherited * transform, pose);
  }
  return pose;
}

}  // namespace Plotvane::Skeletons
