#include "skeletons/Pose.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Skeletons {
namespace {

template <class Part, class... Member>
void BlendMembers(Part& part, const Part& towards, float share, Member... members) {
  ((part.*members += (towards.*members - part.*members) * share), ...);
}

void BlendDeform(SlotPose& slot, const SlotPose& towards, float share) {
  if (slot.deform.empty() && towards.deform.empty()) return;
  slot.deform.resize(std::max(slot.deform.size(), towards.deform.size()));
  for (std::size_t i = 0; i < slot.deform.size(); ++i) {
    const Vec2 target = i < towards.deform.size() ? towards.deform[i] : Vec2{};
    slot.deform[i] = slot.deform[i] + (target - slot.deform[i]) * share;
  }
}

}  // namespace

void Blend(Pose& pose, const Pose& towards, float share) {
  for (std::size_t i = 0; i < pose.bones.size(); ++i) {
    BonePose& bone = pose.bones[i];
    const BonePose& target = towards.bones[i];
    bone.rotation += std::remainder(target.rotation - bone.rotation, 360.0F) * share;
    BlendMembers(bone, target, share, &BonePose::x, &BonePose::y, &BonePose::scaleX, &BonePose::scaleY,
                 &BonePose::shearX, &BonePose::shearY);
  }
  for (std::size_t i = 0; i < pose.slots.size(); ++i) {
    SlotPose& slot = pose.slots[i];
    const SlotPose& target = towards.slots[i];
    BlendMembers(slot, target, share, &SlotPose::r, &SlotPose::g, &SlotPose::b, &SlotPose::a,
                 &SlotPose::darkR, &SlotPose::darkG, &SlotPose::darkB);
    if (slot.attachment == target.attachment) {
      BlendDeform(slot, target, share);
    } else {
      slot.attachment = target.attachment;
      slot.deform = target.deform;
    }
  }
  for (std::size_t i = 0; i < pose.constraints.size(); ++i) {
    ConstraintPose& constraint = pose.constraints[i];
    const ConstraintPose& target = towards.constraints[i];
    BlendMembers(constraint, target, share, &ConstraintPose::mix, &ConstraintPose::softness,
                 &ConstraintPose::mixRotate, &ConstraintPose::mixX, &ConstraintPose::mixY,
                 &ConstraintPose::mixScaleX, &ConstraintPose::mixScaleY, &ConstraintPose::mixShearY,
                 &ConstraintPose::position, &ConstraintPose::spacing);
    constraint.bendsPositive = target.bendsPositive;
    constraint.compresses = target.compresses;
    constraint.stretches = target.stretches;
  }
  pose.drawOrder = towards.drawOrder;
}

}  // namespace Plotvane::Skeletons
