#include <algorithm>

#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {
namespace {

void TurnTowards(BonePose& bone, float rotation, float mix) {
  bone.rotation += WrapDegrees(rotation - bone.rotation) * mix;
}

/// The rotation at which a bone's x axis looks that way.
float RotationFor(const BonePose& bone, float angle) {
  return angle - bone.shearX + (bone.scaleX < 0 ? 180.0F : 0.0F);
}

/// The way to the target in the coordinates in which the bone turns.
Vec2 WayTo(Vec2 target, int bone, const Rig& rig) {
  const std::optional<Affine> toOwn = Inherited(rig.bones[bone], rig.ParentOf(bone)).Inverse();
  const Affine& placed = rig.placed[bone];
  return toOwn ? TransformDirection(*toOwn, target - Vec2{placed.x, placed.y}) : Vec2{};
}

void ReachWithOne(int bone, Vec2 target, const ConstraintPose& pose, bool isUniform, Rig& rig) {
  const Vec2 way = WayTo(target, bone, rig);
  if (way == Vec2{}) return;
  BonePose& own = rig.poses[bone];
  TurnTowards(own, RotationFor(own, AngleOf(way)), pose.mix);
  rig.Place(bone);

  const Affine& placed = rig.placed[bone];
  const float length = rig.bones[bone].length * Length(AxisX(placed));
  const float distance = Length(target - Vec2{placed.x, placed.y});
  const bool changes = distance < length ? pose.compresses >= 0.5F : pose.stretches >= 0.5F;
  if (!changes || length <= 0) return;
  const float factor = 1 + (distance / length - 1) * pose.mix;
  own.scaleX *= factor;
  if (isUniform) own.scaleY *= factor;
  rig.Place(bone);
}

/// A target near the end of the reach is approached slowly, so that the joint doesn't snap straight.
float Soften(float distance, float reach, float softness) {
  const float over = distance - (reach - softness);
  if (softness <= 0 || over <= 0) return distance;
  if (over >= 2 * softness) return reach;
  return reach - softness + over - over * over / (4 * softness);
}

/// An upper bone, by its size and slant alone, with the lower one at its joint.
struct Limb {
  Affine upper;
  Vec2 joint;
  float lowerLength;

  /// The end of the limb when the lower bone looks that way.
  Vec2 Tip(float angle) const { return upper.Apply(joint + Direction(angle) * lowerLength); }
};

/// How far the lower bone is bent, from 0 for straight to 180, when the tip is that far from the start.
float BendOfEven(const Limb& limb, float distance) {
  const float a = Length(limb.joint), b = limb.lowerLength, c = distance / Length(AxisX(limb.upper));
  if (a * b == 0) return 0;
  return std::acos(std::clamp((c * c - a * a - b * b) / (2 * a * b), -1.0F, 1.0F)) / RadiansPerDegree;
}

/// The same when the upper bone is stretched more one way than the other: the tip runs on an ellipse.
float BendOfUneven(const Limb& limb, float distance, float side) {
  const float straight = AngleOf(limb.joint);
  const auto missing = [&](float bend) { return Length(limb.Tip(straight + side * bend)) - distance; };
  constexpr float step = 7.5F;
  float low = 0, best = 0;
  while (low < 180 && (missing(low) < 0) == (missing(low + step) < 0)) {
    low += step;
    if (std::abs(missing(low)) < std::abs(missing(best))) best = low;
  }
  if (low >= 180) return best;
  const bool isShort = missing(low) < 0;
  float high = low + step;
  for (int i = 0; i < 16; ++i) {
    const float middle = (low + high) / 2;
    ((missing(middle) < 0) == isShort ? low : high) = middle;
  }
  return low;
}

void ReachWithTwo(int upper, int lower, Vec2 target, const ConstraintPose& pose, Rig& rig) {
  const Vec2 way = WayTo(target, upper, rig);
  if (way == Vec2{}) return;
  BonePose& first = rig.poses[upper];
  BonePose& second = rig.poses[lower];
  BonePose unturned = first;
  unturned.rotation = 0;
  const Limb limb{Axes(unturned), {second.x, second.y}, rig.bones[lower].length * std::abs(second.scaleX)};
  const bool isEven =
      std::abs(std::abs(first.scaleX) - std::abs(first.scaleY)) < 1e-4F && first.shearX == first.shearY;

  const float straight = AngleOf(limb.joint), reach = Length(limb.Tip(straight)), wanted = Length(way);
  const float distance = Soften(wanted, reach, pose.softness);
  const float side = (pose.bendsPositive >= 0.5F) == (Determinant(limb.upper) >= 0) ? 1.0F : -1.0F;
  const float bend = isEven ? BendOfEven(limb, distance) : BendOfUneven(limb, distance, side);
  const float lowerAngle = straight + side * bend;

  TurnTowards(first, AngleOf(way) - AngleOf(limb.Tip(lowerAngle)), pose.mix);
  TurnTowards(second, RotationFor(second, lowerAngle), pose.mix);
  if (pose.stretches >= 0.5F && isEven && reach > 0 && wanted > reach)
    first.scaleX *= 1 + (wanted / reach - 1) * pose.mix;
  rig.Place(upper);
  rig.Place(lower);
}

}  // namespace

void Apply(const IkConstraint& reach, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>&, Rig& rig) {
  if (pose.mix == 0) return;
  const Affine& at = rig.placed[constraint.target];
  const Vec2 target{at.x, at.y};
  const int last = constraint.bones.back();
  const bool isLimb = constraint.bones.size() == 2 && rig.bones[last].parent == constraint.bones[0] &&
                      rig.bones[last].inherit == Inherit::All;
  if (isLimb) {
    ReachWithTwo(constraint.bones[0], last, target, pose, rig);
  } else {
    ReachWithOne(last, target, pose, reach.isUniform, rig);
  }
}

}  // namespace Plotvane::Skeletons
