#include <algorithm>

#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {
namespace {

/// Rotates a bone towards an angle, in the shorter direction. `mix`: the fraction of the rotation to apply,
/// from 0 to 1.
void RotateTowards(BonePose& bone, float rotation, float mix) {
  bone.rotation += WrapDegrees(rotation - bone.rotation) * mix;
}

/// Returns the value of `BonePose::rotation` with which the bone points in the direction `angle`.
float RotationForDirection(const BonePose& bone, float angle) {
  return angle - bone.shearX + (bone.scaleX < 0 ? 180.0F : 0.0F);
}

/// Returns the vector from the start of a bone to the target, relative to the transform that the bone
/// inherits. Returns (0, 0) if this transform isn't invertible, for example because the parent's scale is 0.
Vec2 VectorToTarget(int bone, Vec2 targetPosition, const Rig& rig) {
  const std::optional<Affine> toParent =
      InheritedTransform(rig.bones[bone], rig.ParentTransform(bone)).Inverse();
  if (!toParent) return {};
  const Affine& transform = rig.transforms[bone];
  return TransformDirection(*toParent, targetPosition - Vec2{transform.x, transform.y});
}

/// Converts a flag of `ConstraintPose` to a boolean. The flags are stored as numbers.
bool IsSet(float flag) {
  return flag >= 0.5F;
}

// --- Inverse kinematics for one bone

/// Stretches or compresses a bone so that it ends at the target, if the constraint allows it.
void StretchToTarget(int bone, Vec2 targetPosition, const ConstraintPose& pose, bool isUniform, Rig& rig) {
  const Affine& transform = rig.transforms[bone];
  const float length = rig.bones[bone].length * Length(AxisX(transform));
  const float distance = Length(targetPosition - Vec2{transform.x, transform.y});
  const bool isAllowed = IsSet(distance < length ? pose.compresses : pose.stretches);
  if (!isAllowed || length <= 0) return;
  const float factor = 1 + (distance / length - 1) * pose.mix;
  rig.poses[bone].scaleX *= factor;
  if (isUniform) rig.poses[bone].scaleY *= factor;
  rig.UpdateTransform(bone);
}

/// Rotates a bone so that it points to the target. Then stretches it to the target, if the constraint allows
/// it.
void SolveOneBone(int bone, Vec2 targetPosition, const ConstraintPose& pose, bool isUniform, Rig& rig) {
  const Vec2 toTarget = VectorToTarget(bone, targetPosition, rig);
  if (toTarget == Vec2{}) return;
  BonePose& bonePose = rig.poses[bone];
  RotateTowards(bonePose, RotationForDirection(bonePose, AngleOf(toTarget)), pose.mix);
  rig.UpdateTransform(bone);
  StretchToTarget(bone, targetPosition, pose, isUniform, rig);
}

// --- Inverse kinematics for two bones

/// Two connected bones, such as an upper arm and a forearm. Ignores the rotation of the upper bone.
struct Limb {
  /// The scale and shear of the upper bone.
  Affine upperAxes;
  /// The start of the lower bone, in the upper bone's space.
  Vec2 joint;
  float lowerLength;

  /// Returns the position of the lower bone's end if it points in the direction `lowerAngle`.
  Vec2 TipPosition(float lowerAngle) const {
    return upperAxes.Apply(joint + UnitVector(lowerAngle) * lowerLength);
  }
};

Limb MakeLimb(const BonePose& upper, const BonePose& lower, float lowerLength) {
  BonePose unrotated = upper;
  unrotated.rotation = 0;
  return {.upperAxes = ComputeAxes(unrotated),
          .joint = {lower.x, lower.y},
          .lowerLength = lowerLength * std::abs(lower.scaleX)};
}

bool HasUniformScale(const BonePose& bone) {
  constexpr float Tolerance = 1e-4F;
  const bool hasEqualScales = std::abs(std::abs(bone.scaleX) - std::abs(bone.scaleY)) < Tolerance;
  return hasEqualScales && bone.shearX == bone.shearY;
}

/// Makes a limb straighten gradually instead of snapping straight: while the target's distance increases from
/// `maxReach - softness` to `maxReach + softness`, the returned distance approaches `maxReach` smoothly.
float SoftenDistance(float distance, float maxReach, float softness) {
  const float excess = distance - (maxReach - softness);
  if (softness <= 0 || excess <= 0) return distance;
  if (excess >= 2 * softness) return maxReach;
  return maxReach - softness + excess - excess * excess / (4 * softness);
}

/// Returns the bend angle of the joint at which the two ends of the limb are `distance` apart. The angle is 0
/// degrees for a straight limb. Uses the law of cosines, which requires a uniform scale of the upper bone.
float ComputeBendAngle(const Limb& limb, float distance) {
  const float upper = Length(limb.joint), lower = limb.lowerLength;
  const float unscaledDistance = distance / Length(AxisX(limb.upperAxes));
  if (upper * lower == 0) return 0;
  const float cosine =
      (unscaledDistance * unscaledDistance - upper * upper - lower * lower) / (2 * upper * lower);
  return std::acos(std::clamp(cosine, -1.0F, 1.0F)) / RadiansPerDegree;
}

/// Finds a root of the function by bisection. Its signs at `low` and `high` must differ.
float FindRoot(float low, float high, const auto& function) {
  constexpr int Iterations = 16;
  const bool isLowNegative = function(low) < 0;
  for (int i = 0; i < Iterations; ++i) {
    const float middle = (low + high) / 2;
    if ((function(middle) < 0) == isLowNegative) {
      low = middle;
    } else {
      high = middle;
    }
  }
  return low;
}

/// Searches for the bend angle of the joint at which the two ends of the limb are `distance` apart. Needed if
/// the upper bone has a non-uniform scale or shear: the limb's end then moves on an ellipse, for which there
/// is no simple formula. Tries angles in large steps, then refines the result by bisection. If the distance
/// can't be reached, returns the angle that comes closest.
float SearchBendAngle(const Limb& limb, float distance, float bendSign) {
  constexpr float Step = 7.5F;
  const float straightAngle = AngleOf(limb.joint);
  const auto distanceError = [&](float bend) {
    return Length(limb.TipPosition(straightAngle + bendSign * bend)) - distance;
  };
  float closest = 0;
  for (float bend = 0; bend < 180; bend += Step) {
    const float next = bend + Step;
    const bool hasSignChange = (distanceError(bend) < 0) != (distanceError(next) < 0);
    if (hasSignChange) return FindRoot(bend, next, distanceError);
    if (std::abs(distanceError(next)) < std::abs(distanceError(closest))) closest = next;
  }
  return closest;
}

/// Returns the angle of the lower bone, in the upper bone's space, at which the two ends of the limb are
/// `distance` apart.
float LowerBoneAngle(const Limb& limb, float distance, bool hasUniformScale, bool bendsPositive) {
  // A mirrored upper bone reverses the direction in which the joint bends.
  const bool isMirrored = Determinant(limb.upperAxes) < 0;
  const float bendSign = bendsPositive != isMirrored ? 1.0F : -1.0F;
  const float bend =
      hasUniformScale ? ComputeBendAngle(limb, distance) : SearchBendAngle(limb, distance, bendSign);
  return AngleOf(limb.joint) + bendSign * bend;
}

/// Bends a limb of two bones, such as an arm, so that its end reaches the target. The target's distance
/// determines how far the joint between the bones must bend. Then the upper bone is rotated until the limb's
/// end lies in the direction of the target.
///
/// Example: bones of length 30 and 40 with a target at a distance of 50 form a right angle.
void SolveTwoBones(int upper, int lower, Vec2 targetPosition, const ConstraintPose& pose, Rig& rig) {
  const Vec2 toTarget = VectorToTarget(upper, targetPosition, rig);
  if (toTarget == Vec2{}) return;
  BonePose& upperPose = rig.poses[upper];
  BonePose& lowerPose = rig.poses[lower];
  const Limb limb = MakeLimb(upperPose, lowerPose, rig.bones[lower].length);
  const bool hasUniformScale = HasUniformScale(upperPose);

  const float targetDistance = Length(toTarget);
  const float maxReach = Length(limb.TipPosition(AngleOf(limb.joint)));
  const float distance = SoftenDistance(targetDistance, maxReach, pose.softness);
  const float lowerAngle = LowerBoneAngle(limb, distance, hasUniformScale, IsSet(pose.bendsPositive));
  RotateTowards(upperPose, AngleOf(toTarget) - AngleOf(limb.TipPosition(lowerAngle)), pose.mix);
  RotateTowards(lowerPose, RotationForDirection(lowerPose, lowerAngle), pose.mix);

  const bool isOutOfReach = maxReach > 0 && targetDistance > maxReach;
  if (IsSet(pose.stretches) && hasUniformScale && isOutOfReach)
    upperPose.scaleX *= 1 + (targetDistance / maxReach - 1) * pose.mix;
  rig.UpdateTransform(upper);
  rig.UpdateTransform(lower);
}

}  // namespace

// Rotates one or two bones so that their end reaches the target bone, if possible (inverse kinematics).
void Apply(const IkConstraint& ik, const Constraint& constraint, const ConstraintPose& pose,
           const std::vector<SlotPose>&, Rig& rig) {
  if (pose.mix == 0) return;
  const Affine& targetTransform = rig.transforms[constraint.target];
  const Vec2 targetPosition{targetTransform.x, targetTransform.y};
  const int first = constraint.bones.front(), last = constraint.bones.back();
  const bool isLimb = constraint.bones.size() == 2 && rig.bones[last].parent == first &&
                      rig.bones[last].inheritMode == InheritMode::All;
  if (isLimb) {
    SolveTwoBones(first, last, targetPosition, pose, rig);
  } else {
    SolveOneBone(last, targetPosition, pose, ik.isUniform, rig);
  }
}

}  // namespace Plotvane::Skeletons
