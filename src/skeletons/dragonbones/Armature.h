#pragma once

#include <memory>
#include <vector>

#include "skeletons/SkeletonMesh.h"
#include "skeletons/dragonbones/DragonBonesData.h"

namespace Plotvane::Skeletons::Dragonbones {

class Retargeter;

/// A character on screen: an armature with its current animation, images, skins and bone offsets.
class Armature {
 public:
  using DataPtr = std::shared_ptr<const DragonBonesData>;
  using ModelPtr = std::shared_ptr<const ArmatureModel>;

  /// Starts in the setup pose, without an animation.
  Armature(DataPtr data, ModelPtr model);
  ~Armature();

  const ArmatureModel& GetModel() const { return *model; }

  // Functions for playing animations of the model. Only one animation plays at a time.

  /// Plays the animation from its start. The file specifies how many times it repeats.
  void Play(const Animation& animation) { Start(animation, animation.playCount); }
  /// Seeks to a position in the animation: 0 is its start, 1 its end.
  void SeekAnimation(const Animation& animation, float progress);
  /// Stops the animation. The armature keeps its current pose.
  void Stop() { isPlaying = false; }
  bool IsLooping() const { return animation && playCount <= 0; }
  void Advance(float seconds);

  /// Switches a slot to one of its displays, such as another image. A negative index hides the slot. Starting
  /// an animation doesn't reset the selection, but an animation can switch the display while it plays. If the
  /// display is a nested armature, its animation restarts.
  void SetDisplay(int slot, int displayIndex);
  /// Replaces the displays of the slots with those of the first armature in another file. Slots are matched
  /// by name; those without a match keep their displays.
  void ReplaceSkin(const DataPtr& skinData);

  /// An additional movement and rotation of a bone relative to its parent, on top of the animation.
  struct BoneOffset {
    int bone = 0;
    Vec2 offset;
    /// In degrees, counterclockwise.
    float rotation = 0;

    bool operator==(const BoneOffset&) const = default;
  };
  void SetBoneOffset(const BoneOffset& offset);

  /// Computes the transforms of the bones. Returns false if nothing has changed since the last call.
  bool UpdatePoseIfOutdated();
  /// Returns the transform from bone space to armature space that the last `UpdatePoseIfOutdated` computed.
  const Affine& BoneToArmature(int bone) const { return skeleton.BoneToSkeleton(bone); }
  /// Adds the images of the armature to a mesh, in the pose that the last `UpdatePoseIfOutdated` computed.
  void AddToMesh(SkeletonMesh& mesh, const Affine& transform = {}, const Color& tint = {}) const;

 private:
  struct NestedArmature;
  struct RetargetedSkin;
  /// The attachments of a slot, one for each of its displays: the images and nested armatures that it can
  /// show. Null if a display draws nothing.
  using SlotAttachments = std::vector<const Attachment*>;

  void Start(const Animation& newAnimation, int newPlayCount);
  void ResetSlotDisplays();

  /// Returns the attachment that the slot shows unless the animation switches its display. May be null.
  const Attachment* SelectedAttachment(std::size_t slot) const;
  /// Returns the attachment as a nested armature, or null if it is something else, such as an image.
  NestedArmature* FindNestedArmature(const Attachment* attachment) const;
  /// Creates the armatures that a slot can show, and adds them to `attachments`. `skin`: the skin that
  /// contains the displays of the slot; null if they belong to the armature itself.
  void AddNestedArmatures(const RetargetedSkin* skin, const DataPtr& source,
                          const std::vector<Display>& slotDisplays, SlotAttachments& attachments);
  /// Creates the armature that a display refers to. Returns null if the file doesn't contain it.
  NestedArmature* CreateNestedArmature(const RetargetedSkin* skin, const DataPtr& source,
                                       const Display& display);

  const RetargetedSkin& RetargetSkin(const DataPtr& skinData);
  void RetargetSlot(RetargetedSkin& skin, std::size_t sourceSlot, int targetSlot,
                    const Retargeter& retargeter);
  SlotAttachments CreateSkinAttachments(RetargetedSkin& skin, std::size_t sourceSlot, int targetBone,
                                        const Retargeter& retargeter);
  /// Deletes skins that are no longer used by any slot.
  void DeleteUnusedSkins();

  // The steps of `UpdatePoseIfOutdated`
  void PoseSkeleton();
  void UpdateNestedArmatures();

  ModelPtr model;
  DataPtr data;
  Skeleton skeleton;

  const Animation* animation = nullptr;
  /// The position in the animation, in seconds.
  double time = 0;
  /// How many times to play the animation; 0 for an endless loop.
  int playCount = 0;
  /// How many times the animation has reached its end since it was started.
  double completedPlays = 0;
  bool isPlaying = false;

  struct SlotState {
    /// Index of the display that the slot shows unless the animation switches it; negative for none.
    int display = -1;
    /// Whether `display` was set by `SetDisplay`. If so, animations don't reset it when they start.
    bool isSetByCaller = false;
    /// The skin that provides the slot's displays; null if the slot uses the armature's own displays.
    const RetargetedSkin* skin = nullptr;
  };
  std::vector<SlotState> slots;
  /// For each slot, the attachments that it can show, by display index.
  SkinAttachments skinAttachments;
  std::vector<std::unique_ptr<RetargetedSkin>> skins;
  std::vector<std::unique_ptr<NestedArmature>> nestedArmatures;
  std::vector<BoneOffset> boneOffsets;
  bool isPoseOutdated = true;
};

}  // namespace Plotvane::Skeletons::Dragonbones
