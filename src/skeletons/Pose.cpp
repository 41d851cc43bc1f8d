/*
 * Moves one pose part of the way towards another, in place. `Blend` pairs bones, slots and
 * constraints by index and passes each pair to a helper, which interpolates numbers linearly and
 * copies what has no value in between. The loops run over the sizes of `pose`, so `target` needs
 * at least as many entries in each list.
 */
#include "skeletons/Pose.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Skeletons {
namespace {

// Expands to one assignment per member pointer, so a field that the caller doesn't list stays
// unblended.
template <class Part, class... Member>
void BlendMembers(Part& part, const Part& target, float fraction, Member... members) {
  ((part.*members += (target.*members - part.*members) * fraction), ...);
}

void BlendBone(BonePose& bone, const BonePose& target, float fraction) {
  // The remainder lies between -180 and 180: from 350 to 10 it is 20, not -340, so half the way
  // gives 360. The result isn't wrapped.
  bone.rotation += std::remainder(target.rotation - bone.rotation, 360.0F) * fraction;
  BlendMembers(bone, target, fraction, &BonePose::x, &BonePose::y, &BonePose::scaleX, &BonePose::scaleY,
               &BonePose::shearX, &BonePose::shearY);
}

void BlendDeform(std::vector<Vec2>& deform, const std::vector<Vec2>& target, float fraction) {
  // The sizes can differ: an empty list means that no vertex has an offset.
  deform.resize(std::max(deform.size(), target.size()));
  for (std::size_t i = 0; i < deform.size(); ++i) {
    // Missing target offsets count as zero, so a deformation fades out: 8 becomes 6 at a fraction
    // of 0.25.
    const Vec2 targetOffset = i < target.size() ? target[i] : Vec2{};
    deform[i] = deform[i] + (targetOffset - deform[i]) * fraction;
  }
}

void BlendSlot(SlotPose& slot, const SlotPose& target, float fraction) {
  BlendMembers(slot, target, fraction, &SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a,
               &SlotPose::darkR, &SlotPose::darkG, &SlotPose::darkB);
  // Offsets match the influences of one particular shape, so those of different attachments can't
  // be mixed.
  if (slot.attachment == target.attachment) {
    BlendDeform(slot.deform, target.deform, fraction);
  } else {
    slot.attachment = target.attachment;
    slot.deform = target.deform;
  }
}

void BlendConstraint(ConstraintPose& constraint, const ConstraintPose& target, float fraction) {
  BlendMembers(constraint, target, fraction, &ConstraintPose::mix, &ConstraintPose::softness,
               &ConstraintPose::mixRotate, &ConstraintPose::mixX, &ConstraintPose::mixY,
               &ConstraintPose::mixScaleX, &ConstraintPose::mixScaleY, &ConstraintPose::mixShearY,
               &ConstraintPose::position, &ConstraintPose::spacing);
  // Booleans can't be interpolated.
  constraint.bendsPositive = target.bendsPositive;
  constraint.compresses = target.compresses;
  constraint.stretches = target.stretches;
}

}  // namespace

void Blend(Pose& pose, const Pose& target, float fraction) {
  for (std::size_t i = 0; i < pose.bones.size(); ++i) BlendBone(pose.bones[i], target.bones[i], fraction);
  for (std::size_t i = 0; i < pose.slots.size(); ++i) BlendSlot(pose.slots[i], target.slots[i], fraction);
  for (std::size_t i = 0; i < pose.constraints.size(); ++i)
    BlendConstraint(pose.constraints[i], target.constraints[i], fraction);
  // Copies only the pointer, so the list must outlive its use in `pose`.
  pose.drawOrder = target.drawOrder;
}

}  // namespace Plotvane::Skeletons
