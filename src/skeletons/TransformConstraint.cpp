#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {
namespace {

Vec2 Rotate(Vec2 vector, float degrees) {
  return TransformDirection(Affine::FromPositionRotationScale({}, degrees * RadiansPerDegree, {1, 1}),
                            vector);
}

/// Returns the angle from the x axis to the y axis: 90 degrees if there is no shear.
float AngleBetweenAxes(const Affine& transform) {
  return AngleOf(AxisY(transform)) - AngleOf(AxisX(transform));
}

void SetAxes(Affine& transform, Vec2 x, Vec2 y) {
  transform = {x.x, x.y, y.x, y.y, transform.x, transform.y};
}

/// Scales `axis` to the length of `targetAxis` plus `offset`. If the constraint is relative, multiplies the
/// two lengths instead.
Vec2 ScaleAxis(Vec2 axis, Vec2 targetAxis, float offset, bool isRelative, float mix) {
  const float length = Length(axis), targetLength = Length(targetAxis) + offset;
  if (isRelative) return axis * (1 + (targetLength - 1) * mix);
  return length > 0 ? axis * (1 + (targetLength / length - 1) * mix) : axis;
}

/// Returns -1 if the target is mirrored, which reverses the direction of rotations; otherwise 1.
float AngleSign(const Affine& target) {
  return Determinant(target) < 0 ? -1.0F : 1.0F;
}

// The steps of `CopyTransform`. If the constraint is relative, they add the target's values to those of the
// bone. Otherwise, they interpolate from the bone's values to those of the target.

void CopyRotation(const TransformConstraint& constraint, const Affine& target, const ConstraintPose& pose,
                  Affine& transform) {
  const float targetRotation = AngleOf(AxisX(target)) + constraint.offset.rotation * AngleSign(target);
  const float currentRotation = constraint.isRelative ? 0 : AngleOf(AxisX(transform));
  const float rotation = WrapDegrees(targetRotation - currentRotation) * pose.mixRotate;
  SetAxes(transform, Rotate(AxisX(transform), rotation), Rotate(AxisY(transform), rotation));
}

void CopyPosition(const TransformConstraint& constraint, const Affine& target, const ConstraintPose& pose,
                  Affine& transform) {
  const Vec2 targetPosition = target.Apply({constraint.offset.x, constraint.offset.y});
  const Vec2 currentPosition = constraint.isRelative ? Vec2{} : Vec2{transform.x, transform.y};
  transform.x += (targetPosition.x - currentPosition.x) * pose.mixX;
  transform.y += (targetPosition.y - currentPosition.y) * pose.mixY;
}

void CopyScaleAndShear(const TransformConstraint& constraint, const Affine& target,
                       const ConstraintPose& pose, Affine& transform) {
  const BonePose& offset = constraint.offset;
  const bool isRelative = constraint.isRelative;
  const float targetAngle = AngleBetweenAxes(target) + offset.shearY * AngleSign(target);
  const float currentAngle = isRelative ? 90 : AngleBetweenAxes(transform);
  const float shear = WrapDegrees(targetAngle - currentAngle) * pose.mixShearY;
  const Vec2 x = ScaleAxis(AxisX(transform), AxisX(target), offset.scaleX, isRelative, pose.mixScaleX);
  const Vec2 y = ScaleAxis(AxisY(transform), AxisY(target), offset.scaleY, isRelative, pose.mixScaleY);
  SetAxes(transform, x, Rotate(y, shear));
}

/// Copies the target's transform in skeleton space to a bone.
void CopyTransform(const TransformConstraint& constraint, const Affine& target, const ConstraintPose& pose,
                   Affine& transform) {
  CopyRotation(constraint, target, pose, transform);
  CopyPosition(constraint, target, pose, transform);
  CopyScaleAndShear(constraint, target, pose, transform);
}

/// Copies the target's local pose to a bone, or adds it to the bone's pose if `isRelative` is set. The mix
/// values determine how much of each property is copied.
void CopyPose(const TransformConstraint& constraint, const BonePose& target, const ConstraintPose& pose,
              BonePose& bone) {
  const BonePose& offset = constraint.offset;
  if (constraint.isRelative) {
    bone.rotation += (target.rotation + offset.rotation) * pose.mixRotate;
    bone.x += (target.x + offset.x) * pose.mixX;
    bone.y += (target.y + offset.y) * pose.mixY;
    bone.scaleX *= 1 + (target.scaleX - 1 + offset.scaleX) * pose.mixScaleX;
    bone.scaleY *= 1 + (target.scaleY - 1 + offset.scaleY) * pose.mixScaleY;
    bone.shearY += (target.shearY + offset.shearY) * pose.mixShearY;
  } else {
    bone.rotation += WrapDegrees(target.rotation + offset.rotation - bone.rotation) * pose.mixRotate;
    bone.x += (target.x + offset.x - bone.x) * pose.mixX;
    bone.y += (target.y + offset.y - bone.y) * pose.mixY;
    bone.scaleX += (target.scaleX + offset.scaleX - bone.scaleX) * pose.mixScaleX;
    bone.scaleY += (target.scaleY + offset.scaleY - bone.scaleY) * pose.mixScaleY;
    bone.shearY += WrapDegrees(target.shearY + offset.shearY - bone.shearY) * pose.mixShearY;
  }
}

}  // namespace

// Copies the transform of the target bone, or parts of it, to other bones.
void Apply(const TransformConstraint& transformConstraint, const Constraint& constraint,
           const ConstraintPose& pose, const std::vector<SlotPose>&, Rig& rig) {
  if (transformConstraint.isLocal) {
    for (const int bone : constraint.bones) {
      CopyPose(transformConstraint, rig.poses[constraint.target], pose, rig.poses[bone]);
      rig.UpdateTransform(bone);
    }
    return;
  }
  for (const int bone : constraint.bones)
    CopyTransform(transformConstraint, rig.transforms[constraint.target], pose, rig.transforms[bone]);
  // Update the poses only after all bones have moved: a pose depends on the transform of the bone's parent,
  // which this constraint may have moved as well.
  for (const int bone : constraint.bones) rig.UpdatePose(bone);
}

}  // namespace Plotvane::Skeletons
