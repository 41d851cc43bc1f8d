#include "skeletons/Skeleton.h"

#include <utility>

#include "skeletons/Constraints.h"

namespace Plotvane::Skeletons {

Skeleton::Skeleton(ModelPtr newModel) : model(std::move(newModel)), rig(*model) {
  SetSkin(0);
  ResetPose();
  Update();
}

void Skeleton::SetSkin(int skin) {
  outfit.resize(model->slots.size());
  for (std::size_t i = 0; i < outfit.size(); ++i)
    outfit[i].assign(model->slots[i].attachments.size(), nullptr);
  activeBones.resize(model->bones.size());
  for (std::size_t i = 0; i < activeBones.size(); ++i) activeBones[i] = !model->bones[i].needsSkin;
  activeConstraints.resize(model->constraints.size());
  for (std::size_t i = 0; i < activeConstraints.size(); ++i)
    activeConstraints[i] = !model->constraints[i].needsSkin;
  if (model->skins.empty()) return;

  for (const int worn : {0, skin}) {
    for (const Skin::Entry& entry : model->skins[worn].entries)
      outfit[entry.slot][entry.name] = entry.attachment.get();
  }
  // A bone can't work without those that carry it.
  for (int bone : model->skins[skin].bones) {
    for (; bone >= 0 && !activeBones[bone]; bone = model->bones[bone].parent) activeBones[bone] = true;
  }
  for (const int constraint : model->skins[skin].constraints) activeConstraints[constraint] = true;
}

void Skeleton::ResetPose() {
  pose.bones.resize(model->bones.size());
  for (std::size_t i = 0; i < pose.bones.size(); ++i) pose.bones[i] = model->bones[i].setup;
  pose.constraints.resize(model->constraints.size());
  for (std::size_t i = 0; i < pose.constraints.size(); ++i) pose.constraints[i] = model->constraints[i].setup;
  ResetSlots();
}

void Skeleton::ResetSlots() {
  pose.slots.resize(model->slots.size());
  for (std::size_t i = 0; i < pose.slots.size(); ++i) {
    const Slot& slot = model->slots[i];
    pose.slots[i] = slot.setup;
    if (slot.setupAttachment >= 0) pose.slots[i].attachment = outfit[i][slot.setupAttachment];
  }
  pose.drawOrder = nullptr;
}

void Skeleton::Update() {
  rig.poses = pose.bones;
  for (const int step : model->steps) {
    if (step >= 0) {
      rig.Place(step);
    } else if (activeConstraints[~step]) {
      Constrain(model->constraints[~step], pose.constraints[~step], pose.slots, rig);
    }
  }
}

}  // namespace Plotvane::Skeletons
