#include "skeletons/Skeleton.h"

#include <utility>

#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {
namespace {

constexpr int DefaultSkin = 0;

}  // namespace

Skeleton::Skeleton(ModelPtr newModel) : model(std::move(newModel)), rig(*model) {
  SetSkin(DefaultSkin);
  ResetPose();
  Update();
}

void Skeleton::SetSkin(int skin) {
  CollectSkinAttachments(skin);
  ActivateBonesAndConstraints(skin);
}

// Collects the attachments, such as images, that the slots can show with this skin.
void Skeleton::CollectSkinAttachments(int skin) {
  skinAttachments.resize(model->slots.size());
  for (std::size_t i = 0; i < skinAttachments.size(); ++i)
    skinAttachments[i].assign(model->slots[i].attachments.size(), nullptr);
  if (model->skins.empty()) return;
  // The attachments of the selected skin override those of the default skin.
  for (const int skinIndex : {DefaultSkin, skin}) {
    for (const Skin::Entry& entry : model->skins[skinIndex].entries)
      skinAttachments[entry.slot][entry.nameIndex] = entry.attachment.get();
  }
}

// Activates all bones and constraints except those that belong only to other skins.
void Skeleton::ActivateBonesAndConstraints(int skin) {
  activeBones.resize(model->bones.size());
  for (std::size_t i = 0; i < activeBones.size(); ++i) activeBones[i] = !model->bones[i].needsSkin;
  activeConstraints.resize(model->constraints.size());
  for (std::size_t i = 0; i < activeConstraints.size(); ++i)
    activeConstraints[i] = !model->constraints[i].needsSkin;
  if (model->skins.empty()) return;

  for (const int bone : model->skins[skin].bones) ActivateBoneAndAncestors(bone);
  for (const int constraint : model->skins[skin].constraints) activeConstraints[constraint] = true;
}

void Skeleton::ActivateBoneAndAncestors(int bone) {
  while (bone >= 0 && !activeBones[bone]) {
    activeBones[bone] = true;
    bone = model->bones[bone].parent;
  }
}

void Skeleton::ResetPose() {
  pose.bones.resize(model->bones.size());
  for (std::size_t i = 0; i < pose.bones.size(); ++i) pose.bones[i] = model->bones[i].setupPose;
  pose.constraints.resize(model->constraints.size());
  for (std::size_t i = 0; i < pose.constraints.size(); ++i)
    pose.constraints[i] = model->constraints[i].setupPose;
  ResetSlots();
}

void Skeleton::ResetSlots() {
  pose.slots.resize(model->slots.size());
  for (std::size_t i = 0; i < pose.slots.size(); ++i) {
    const Slot& slot = model->slots[i];
    pose.slots[i] = slot.setupPose;
    if (slot.setupAttachment >= 0) pose.slots[i].attachment = skinAttachments[i][slot.setupAttachment];
  }
  pose.drawOrder = nullptr;
}

// Computes the transforms of the bones from the pose, and applies the constraints, such as inverse
// kinematics. Constraints change a copy of the bones' poses, so that `pose` keeps the values of the
// animation.
void Skeleton::Update() {
  rig.poses = pose.bones;
  for (const auto& [kind, index] : model->updateSteps) {
    if (kind == UpdateStep::Kind::Bone) {
      rig.UpdateTransform(index);
    } else if (activeConstraints[index]) {
      ApplyConstraint(model->constraints[index], pose.constraints[index], pose.slots, rig);
    }
  }
}

}  // namespace Plotvane::Skeletons
