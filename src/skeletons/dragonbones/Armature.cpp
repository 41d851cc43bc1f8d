#include "skeletons/dragonbones/Armature.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "skeletons/dragonbones/Retargeter.h"

namespace Plotvane::Skeletons::Dragonbones {

/// An armature that a slot shows like a picture.
struct Armature::Part {
  Part(const Clothes* clothes, const DataPtr& data, ModelPtr model, const Affine& placed)
      : clothes(clothes), placed(placed), armature(data, std::move(model)) {}

  /// It comes and goes with them; null for a part of the character itself.
  const Clothes* clothes;

  /// Stands for it among what the slot can show.
  Attachment sign;
  Affine placed;
  Armature armature;
  bool isShown = false;
};

struct Armature::Clothes {
  DataPtr data;
  std::vector<AttachmentPtr> attachments;
  /// What they exchange, by slot.
  std::vector<std::pair<int, std::vector<const Attachment*>>> slots;
};

Armature::Armature(DataPtr newData, ModelPtr newModel)
    : model(std::move(newModel)),
      data(std::move(newData)),
      skeleton(model->model),
      displays(model->firstDisplays),
      isChosen(displays.size()),
      wornBySlot(displays.size()) {
  const Displays& own = data->DisplaysOf(*model);
  for (std::size_t slot = 0; slot < own.size(); ++slot) {
    std::vector<const Attachment*>& shown = outfit.emplace_back();
    for (const AttachmentPtr& attachment : own[slot]) shown.push_back(attachment.get());
    AddParts(nullptr, data, model->displays[slot], shown);
  }
}

Armature::~Armature() = default;

void Armature::AddParts(const Clothes* owner, const DataPtr& from, const std::vector<Display>& source,
                        std::vector<const Attachment*>& shown) {
  for (std::size_t i = 0; i < source.size(); ++i) {
    if (source[i].kind != Display::Kind::Armature) continue;
    const ModelPtr part = from->File().Find(source[i].source);
    if (!part) continue;
    shown[i] = &parts.emplace_back(std::make_unique<Part>(owner, from, part, source[i].placed))->sign;
    if (part->ownAnimation) parts.back()->armature.Play(*part->ownAnimation);
  }
}

void Armature::Start(const Animation& started, int count) {
  animation = &started;
  plays = count;
  time = 0;
  isPlaying = hasChanged = true;
  // Slots that nobody has dressed show what the animation says, if it does.
  for (std::size_t slot = 0; slot < displays.size(); ++slot) {
    if (!isChosen[slot]) displays[slot] = model->firstDisplays[slot];
  }
  for (const auto& [slot, display] : model->starts[&started - model->model->animations.data()]) {
    if (!isChosen[slot]) displays[slot] = display;
  }
}

void Armature::PoseAt(const Animation& shown, float progress) {
  if (animation != &shown || plays < 1) Start(shown, 1);
  const double target = static_cast<double>(shown.duration) * progress;
  for (const auto& part : parts) part->armature.Advance(static_cast<float>(std::max(target - time, 0.0)));
  time = target;
  hasChanged = true;
}

void Armature::Advance(float seconds) {
  if (seconds <= 0) return;
  for (const auto& part : parts) part->armature.Advance(seconds);
  if (!parts.empty()) hasChanged = true;
  if (!animation || !isPlaying) return;
  hasChanged = true;
  time += seconds;
  if (animation->duration <= 0) {
    time = 0;
  } else if (plays <= 0 || time < static_cast<double>(animation->duration) * plays) {
    time = std::fmod(time, animation->duration);
  } else {
    time = animation->duration;
    isPlaying = false;
  }
}

void Armature::SetDisplay(int slot, int display) {
  hasChanged |= displays[slot] != display;
  displays[slot] = display;
  isChosen[slot] = true;
  if (Part* part = FindPart(DisplayAt(slot))) {
    part->isShown = false;
    hasChanged = true;
  }
}

void Armature::ReplaceSkin(const DataPtr& from) {
  if (!from->File().first || !from->File().first->hasSkin) return;
  auto worn = std::ranges::find(clothes, from, &Clothes::data);
  if (worn == clothes.end()) {
    const ArmatureModel& source = *from->File().first;
    const Retargeter fitting(*source.model, *model->model);
    worn = clothes.insert(worn, std::make_unique<Clothes>());
    (*worn)->data = from;
    const Displays& shown = from->DisplaysOf(source);
    for (std::size_t i = 0; i < shown.size(); ++i) {
      const int slot = model->model->FindSlot(source.model->slots[i].name);
      if (slot < 0 || shown[i].empty()) continue;
      auto& exchanged =
          (*worn)->slots.emplace_back(slot, std::vector<const Attachment*>(shown[i].size())).second;
      for (std::size_t display = 0; display < shown[i].size(); ++display) {
        if (!shown[i][display]) continue;
        (*worn)->attachments.push_back(fitting.Retarget(*shown[i][display], model->model->slots[slot].bone));
        exchanged[display] = (*worn)->attachments.back().get();
      }
      AddParts(worn->get(), from, source.displays[i], exchanged);
      // Animations rely on what their own file says.
      exchanged.resize(std::max(exchanged.size(), model->displays[slot].size()));
    }
  }
  for (const auto& [slot, exchanged] : (*worn)->slots) {
    outfit[slot] = exchanged;
    wornBySlot[slot] = worn->get();
  }
  hasChanged = true;
}

void Armature::DropTakenOff() {
  std::erase_if(clothes, [&](const auto& set) {
    if (std::ranges::find(wornBySlot, set.get()) != wornBySlot.end()) return false;
    std::erase_if(parts, [&](const auto& part) { return part->clothes == set.get(); });
    return true;
  });
}

void Armature::SetBoneOffset(const BoneOffset& push) {
  const auto found = std::ranges::find(pushes, push.bone, &BoneOffset::bone);
  if (found == pushes.end()) {
    pushes.push_back(push);
  } else if (*found == push) {
    return;
  } else {
    *found = push;
  }
  hasChanged = true;
}

const Attachment* Armature::DisplayAt(std::size_t slot) const {
  const int display = displays[slot];
  return display >= 0 && display < std::ssize(outfit[slot]) ? outfit[slot][display] : nullptr;
}

bool Armature::UpdatePose() {
  if (!hasChanged) return false;
  hasChanged = false;
  // Not as soon as others are put on: an object that is built anew puts on all that it wears, one after
  // another.
  DropTakenOff();
  skeleton.ResetPose();
  for (std::size_t slot = 0; slot < outfit.size(); ++slot)
    skeleton.pose.slots[slot].attachment = DisplayAt(slot);
  if (animation) animation->Apply(static_cast<float>(time), outfit, skeleton.pose);
  for (const BoneOffset& push : pushes) {
    BonePose& bone = skeleton.pose.bones[push.bone];
    bone.x += push.offset.x;
    bone.y += push.offset.y;
    bone.rotation += push.turn;
  }
  skeleton.Update();

  for (const auto& part : parts) {
    const bool isShown = std::ranges::find(skeleton.pose.slots, &part->sign, &SlotPose::attachment) !=
                         skeleton.pose.slots.end();
    // What comes into sight begins.
    if (isShown && !part->isShown && part->armature.animation) part->armature.Play(*part->armature.animation);
    part->isShown = isShown;
    if (isShown) part->armature.UpdatePose();
  }
  return true;
}

Armature::Part* Armature::FindPart(const Attachment* shown) const {
  const auto found = std::ranges::find_if(parts, [&](const auto& part) { return &part->sign == shown; });
  return found == parts.end() ? nullptr : found->get();
}

void Armature::AddTo(SkeletonMesh& mesh, const Affine& placed, const Color& tint) const {
  if (parts.empty()) return mesh.Add(skeleton, placed, tint);
  const std::vector<std::uint16_t>* order = skeleton.pose.drawOrder;
  for (std::size_t i = 0; i < outfit.size(); ++i) {
    const int slot = order ? (*order)[i] : static_cast<int>(i);
    const SlotPose& pose = skeleton.pose.slots[slot];
    if (const Part* part = FindPart(pose.attachment)) {
      const Affine& bone = skeleton.ToSkeleton(model->model->slots[slot].bone);
      part->armature.AddTo(mesh, placed * bone * part->placed, tint * Color{pose.r, pose.g, pose.b, pose.a});
    } else {
      mesh.AddSlot(skeleton, slot, placed, tint);
    }
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
