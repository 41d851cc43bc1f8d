#include "skeletons/dragonbones/Armature.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "skeletons/dragonbones/Retargeter.h"

namespace Plotvane::Skeletons::Dragonbones {

/// An armature that a slot shows instead of an image.
struct Armature::NestedArmature : Attachment {
  NestedArmature(const RetargetedSkin* skin, const DataPtr& data, ModelPtr model, const Affine& toBone)
      : skin(skin), toBone(toBone), armature(data, std::move(model)) {}

  /// The skin that contains the nested armature. Null if the nested armature is one of the outer armature's
  /// own displays.
  const RetargetedSkin* skin;
  /// The transform from the nested armature's space to that of the slot's bone.
  Affine toBone;
  Armature armature;
  bool isVisible = false;
};

/// A skin from another skeleton file. Its attachments are retargeted: copied, and attached to the bones of
/// this armature.
struct Armature::RetargetedSkin {
  /// A slot whose attachments the skin replaces.
  struct SkinSlot {
    int slot = 0;
    SlotAttachments attachments;
  };

  /// Copies a slot's attachments, and attaches the copies to the bones of this armature. `slotBone`: the bone
  /// of the slot in this armature.
  SlotAttachments CopyAttachments(const std::vector<AttachmentPtr>& originals, const Retargeter& retargeter,
                                  int slotBone) {
    SlotAttachments copies;
    for (const AttachmentPtr& original : originals) {
      const AttachmentPtr copy = original ? retargeter.Retarget(*original, slotBone) : nullptr;
      attachments.push_back(copy);
      copies.push_back(copy.get());
    }
    return copies;
  }

  DataPtr source;
  std::vector<SkinSlot> slots;
  /// Keeps the attachments in `slots` alive.
  std::vector<AttachmentPtr> attachments;
};

Armature::Armature(DataPtr newData, ModelPtr newModel)
    : model(std::move(newModel)), data(std::move(newData)), skeleton(model->skeleton) {
  const AttachmentsBySlot& ownAttachments = data->GetAttachmentsBySlot(*model);
  for (std::size_t slot = 0; slot < ownAttachments.size(); ++slot) {
    slots.push_back({.display = model->setupDisplays[slot]});
    SlotAttachments& attachments = skinAttachments.emplace_back();
    for (const AttachmentPtr& attachment : ownAttachments[slot]) attachments.push_back(attachment.get());
    AddNestedArmatures(/*skin=*/nullptr, data, model->displays[slot], attachments);
  }
}

Armature::~Armature() = default;

void Armature::AddNestedArmatures(const RetargetedSkin* skin, const DataPtr& source,
                                  const std::vector<Display>& slotDisplays, SlotAttachments& attachments) {
  for (std::size_t i = 0; i < slotDisplays.size(); ++i) {
    const Display& display = slotDisplays[i];
    if (display.kind == Display::Kind::Armature) attachments[i] = CreateNestedArmature(skin, source, display);
  }
}

Armature::NestedArmature* Armature::CreateNestedArmature(const RetargetedSkin* skin, const DataPtr& source,
                                                         const Display& display) {
  const ModelPtr nestedModel = source->File().Find(display.contentName);
  if (!nestedModel) return nullptr;
  nestedArmatures.push_back(std::make_unique<NestedArmature>(skin, source, nestedModel, display.toBone));
  NestedArmature& nested = *nestedArmatures.back();
  if (nestedModel->defaultAnimation) nested.armature.Play(*nestedModel->defaultAnimation);
  return &nested;
}

// --- Animations

// Plays an animation from its start.
void Armature::Start(const Animation& newAnimation, int newPlayCount) {
  animation = &newAnimation;
  playCount = newPlayCount;
  time = completedPlays = 0;
  isPlaying = true;
  isPoseOutdated = true;
  ResetSlotDisplays();
}

// Resets the displays of the slots, except for those that were set by `SetDisplay`.
void Armature::ResetSlotDisplays() {
  std::vector<int> displays = model->setupDisplays;
  // Displays that don't change during the animation are only set at its start, so that `SetDisplay` can
  // override them.
  const auto animationIndex = animation - model->skeleton->animations.data();
  for (const auto& [slot, display] : model->constantDisplays[animationIndex]) displays[slot] = display;

  for (std::size_t slot = 0; slot < slots.size(); ++slot) {
    if (!slots[slot].isSetByCaller) slots[slot].display = displays[slot];
  }
}

// Nested armatures play their own animations, which can't seek. Seeking forward advances them by the same
// time. Seeking backward doesn't change them.
void Armature::SeekAnimation(const Animation& newAnimation, float progress) {
  const bool isCurrentAnimation = animation == &newAnimation;
  // Restart a looping animation with a play count of 1, so that it no longer loops.
  if (!isCurrentAnimation || IsLooping()) Start(newAnimation, /*newPlayCount=*/1);
  const double newTime = static_cast<double>(newAnimation.duration) * progress;
  const auto elapsed = static_cast<float>(std::max(newTime - time, 0.0));
  for (const auto& nested : nestedArmatures) nested->armature.Advance(elapsed);
  time = newTime;
  isPoseOutdated = true;
}

// Advances the animation and those of nested armatures. The animation stops at its end after it has played
// `playCount` times.
void Armature::Advance(float seconds) {
  if (seconds <= 0) return;
  for (const auto& nested : nestedArmatures) nested->armature.Advance(seconds);
  if (!nestedArmatures.empty()) isPoseOutdated = true;
  if (!animation || !isPlaying) return;

  isPoseOutdated = true;
  time += seconds;
  const double duration = animation->duration;
  if (duration > 0) {
    completedPlays += std::floor(time / duration);
    time = std::fmod(time, duration);
  }
  const bool isFinished = !IsLooping() && (completedPlays >= playCount || duration <= 0);
  if (isFinished) {
    time = duration;
    isPlaying = false;
  }
}

// --- Displays and skins

void Armature::SetDisplay(int slot, int displayIndex) {
  if (slots[slot].display != displayIndex) isPoseOutdated = true;
  slots[slot].display = displayIndex;
  slots[slot].isSetByCaller = true;
  if (NestedArmature* const nested = FindNestedArmature(SelectedAttachment(slot))) {
    // Mark the nested armature as hidden, so that `UpdatePoseIfOutdated` restarts its animation.
    nested->isVisible = false;
    isPoseOutdated = true;
  }
}

const Attachment* Armature::SelectedAttachment(std::size_t slot) const {
  const int display = slots[slot].display;
  const bool isValid = display >= 0 && display < std::ssize(skinAttachments[slot]);
  return isValid ? skinAttachments[slot][display] : nullptr;
}

Armature::NestedArmature* Armature::FindNestedArmature(const Attachment* attachment) const {
  for (const auto& nested : nestedArmatures)
    if (nested.get() == attachment) return nested.get();
  return nullptr;
}

// Replaces the images of the slots with those from another file. Reuses the skin if it has been created
// before, because creating a skin is expensive.
void Armature::ReplaceSkin(const DataPtr& skinData) {
  const ModelPtr& sourceArmature = skinData->File().firstArmature;
  if (!sourceArmature || !sourceArmature->hasSkin) return;
  const auto existing = std::ranges::find(skins, skinData, &RetargetedSkin::source);
  const RetargetedSkin& skin = existing == skins.end() ? RetargetSkin(skinData) : **existing;
  for (const auto& [slot, attachments] : skin.slots) {
    skinAttachments[slot] = attachments;
    slots[slot].skin = &skin;
  }
  isPoseOutdated = true;
}

// Creates a skin from the first armature of another file. Slots are matched by name.
const Armature::RetargetedSkin& Armature::RetargetSkin(const DataPtr& skinData) {
  RetargetedSkin& skin = *skins.emplace_back(std::make_unique<RetargetedSkin>());
  skin.source = skinData;
  const Model& sourceSkeleton = *skinData->File().firstArmature->skeleton;
  const Retargeter retargeter(sourceSkeleton, *model->skeleton);
  for (std::size_t sourceSlot = 0; sourceSlot < sourceSkeleton.slots.size(); ++sourceSlot) {
    const int targetSlot = model->skeleton->FindSlot(sourceSkeleton.slots[sourceSlot].name);
    if (targetSlot >= 0) RetargetSlot(skin, sourceSlot, targetSlot, retargeter);
  }
  return skin;
}

// Adds the attachments (such as images) of a slot to the skin. `sourceSlot`: the slot in the skin's file.
// `targetSlot`: the slot of this armature that will show them.
void Armature::RetargetSlot(RetargetedSkin& skin, std::size_t sourceSlot, int targetSlot,
                            const Retargeter& retargeter) {
  const int targetBone = model->skeleton->slots[targetSlot].bone;
  SlotAttachments attachments = CreateSkinAttachments(skin, sourceSlot, targetBone, retargeter);
  if (attachments.empty()) return;
  // Animations select attachments by index. If the skin has fewer than the armature itself, pad with null.
  attachments.resize(std::max(attachments.size(), model->displays[targetSlot].size()));
  skin.slots.push_back({targetSlot, std::move(attachments)});
}

// Copies the images and meshes of a slot, and attaches the copies to the bones of this armature. Nested
// armatures aren't copied, but created from the skin's file.
Armature::SlotAttachments Armature::CreateSkinAttachments(RetargetedSkin& skin, std::size_t sourceSlot,
                                                          int targetBone, const Retargeter& retargeter) {
  const ArmatureModel& sourceArmature = *skin.source->File().firstArmature;
  const std::vector<AttachmentPtr>& originals = skin.source->GetAttachmentsBySlot(sourceArmature)[sourceSlot];
  SlotAttachments attachments = skin.CopyAttachments(originals, retargeter, targetBone);
  AddNestedArmatures(&skin, skin.source, sourceArmature.displays[sourceSlot], attachments);
  return attachments;
}

void Armature::DeleteUnusedSkins() {
  const auto isUnused = [&](const RetargetedSkin* skin) {
    return std::ranges::find(slots, skin, &SlotState::skin) == slots.end();
  };
  std::erase_if(nestedArmatures, [&](const auto& nested) { return nested->skin && isUnused(nested->skin); });
  std::erase_if(skins, [&](const auto& skin) { return isUnused(skin.get()); });
}

// --- Pose

void Armature::SetBoneOffset(const BoneOffset& offset) {
  const auto existing = std::ranges::find(boneOffsets, offset.bone, &BoneOffset::bone);
  if (existing == boneOffsets.end()) {
    boneOffsets.push_back(offset);
    isPoseOutdated = true;
  } else if (*existing != offset) {
    *existing = offset;
    isPoseOutdated = true;
  }
}

bool Armature::UpdatePoseIfOutdated() {
  if (!isPoseOutdated) return false;
  isPoseOutdated = false;
  // Delete unused skins here rather than in `ReplaceSkin`. When a scene is rebuilt, each call of
  // `ReplaceSkin` would otherwise delete a skin that a later call needs again.
  DeleteUnusedSkins();
  PoseSkeleton();
  UpdateNestedArmatures();
  return true;
}

// Computes the pose of the skeleton from the selected attachments, the animation and the bone offsets, in
// this order.
void Armature::PoseSkeleton() {
  skeleton.ResetPose();
  Pose& pose = skeleton.pose;
  for (std::size_t slot = 0; slot < slots.size(); ++slot)
    pose.slots[slot].attachment = SelectedAttachment(slot);
  if (animation) animation->Apply(static_cast<float>(time), skinAttachments, pose);
  for (const auto& [boneIndex, offset, rotation] : boneOffsets) {
    BonePose& bone = pose.bones[boneIndex];
    bone.x += offset.x;
    bone.y += offset.y;
    bone.rotation += rotation;
  }
  skeleton.Update();
}

// Updates the nested armatures that are visible: those that a slot shows in the current pose.
void Armature::UpdateNestedArmatures() {
  for (const auto& nested : nestedArmatures) {
    const auto showsArmature = [&](const SlotPose& slot) { return slot.attachment == nested.get(); };
    const bool wasVisible = nested->isVisible;
    nested->isVisible = std::ranges::any_of(skeleton.pose.slots, showsArmature);
    if (!nested->isVisible) continue;
    Armature& armature = nested->armature;
    // Restart the animation when the armature becomes visible.
    if (!wasVisible && armature.animation) armature.Play(*armature.animation);
    armature.UpdatePoseIfOutdated();
  }
}

// Adds the triangles of all slots to the mesh, from back to front.
void Armature::AddToMesh(SkeletonMesh& mesh, const Affine& transform, const Color& tint) const {
  if (nestedArmatures.empty()) return mesh.Add(skeleton, transform, tint);
  // Add the slots one by one, so that nested armatures are drawn at their slot's position in the draw order.
  for (std::size_t i = 0; i < slots.size(); ++i) {
    const int slot = skeleton.pose.SlotAtDrawIndex(i);
    const SlotPose& pose = skeleton.pose.slots[slot];
    const NestedArmature* const nested = FindNestedArmature(pose.attachment);
    if (!nested) {
      mesh.AddSlot(skeleton, slot, transform, tint);
      continue;
    }
    const Affine& boneToArmature = skeleton.BoneToSkeleton(model->skeleton->slots[slot].bone);
    nested->armature.AddToMesh(mesh, transform * boneToArmature * nested->toBone,
                               tint * Color{pose.r, pose.g, pose.b, pose.a});
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
