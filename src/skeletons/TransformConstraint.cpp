#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {
namespace {

/// The angle from the x axis to the y axis.
float AngleBetween(const Affine& axes) {
  return AngleOf(AxisY(axes)) - AngleOf(AxisX(axes));
}

void SetAxes(Affine& placed, Vec2 x, Vec2 y) {
  placed = {x.x, x.y, y.x, y.y, placed.x, placed.y};
}

void FollowInWorld(const TransformConstraint& follow, const Affine& target, const ConstraintPose& pose,
                   Affine& placed) {
  const BonePose& offset = follow.offset;
  const bool adds = follow.isRelative;
  // A mirrored target turns the other way.
  const float side = Determinant(target) < 0 ? -1.0F : 1.0F;

  const float turn = AngleOf(AxisX(target)) + offset.rotation * side - (adds ? 0 : AngleOf(AxisX(placed)));
  const Affine turned = Affine::Placement({}, WrapDegrees(turn) * pose.mixRotate * RadiansPerDegree, {1, 1});
  SetAxes(placed, TransformDirection(turned, AxisX(placed)), TransformDirection(turned, AxisY(placed)));

  const Vec2 goal = target.Apply({offset.x, offset.y});
  placed.x += (goal.x - (adds ? 0 : placed.x)) * pose.mixX;
  placed.y += (goal.y - (adds ? 0 : placed.y)) * pose.mixY;

  const auto scale = [adds](Vec2 axis, Vec2 targetAxis, float more, float mix) {
    const float size = Length(axis), goal = Length(targetAxis) + more;
    if (adds) return axis * (1 + (goal - 1) * mix);
    return size > 0 ? axis * (1 + (goal / size - 1) * mix) : axis;
  };
  Vec2 y = scale(AxisY(placed), AxisY(target), offset.scaleY, pose.mixScaleY);
  const float slant = AngleBetween(target) + offset.shearY * side - (adds ? 90 : AngleBetween(placed));
  y = TransformDirection(
      Affine::Placement({}, WrapDegrees(slant) * pose.mixShearY * RadiansPerDegree, {1, 1}), y);
  SetAxes(placed, scale(AxisX(placed), AxisX(target), offset.scaleX, pose.mixScaleX), y);
}

void FollowLocally(const TransformConstraint& follow, const BonePose& target, const ConstraintPose& pose,
                   BonePose& bone) {
  const BonePose& offset = follow.offset;
  if (follow.isRelative) {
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

void Apply(const TransformConstraint& follow, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>&, Rig& rig) {
  for (const int bone : constraint.bones) {
    if (follow.isLocal) {
      FollowLocally(follow, rig.poses[constraint.target], pose, rig.poses[bone]);
      rig.Place(bone);
    } else {
      FollowInWorld(follow, rig.placed[constraint.target], pose, rig.placed[bone]);
    }
  }
  if (follow.isLocal) return;
  for (const int bone : constraint.bones) rig.Keep(bone);
}

}  // namespace Plotvane::Skeletons
