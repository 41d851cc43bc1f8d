#pragma once

#include <memory>
#include <vector>

#include "skeletons/SkeletonMesh.h"
#include "skeletons/dragonbones/DragonBonesData.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A character that lives: what it plays, what it wears and how it stands.
class Armature {
 public:
  using DataPtr = std::shared_ptr<const DragonBonesData>;
  using ModelPtr = std::shared_ptr<const ArmatureModel>;

  /// In the clothes of its own file. Nothing plays until it is asked for.
  Armature(DataPtr data, ModelPtr model);
  ~Armature();

  const ArmatureModel& GetModel() const { return *model; }

  // One animation of the model plays at a time.
  /// From its start, as often as the file says.
  void Play(const Animation& animation) { Start(animation, animation.playCount); }
  /// Moves to a point of the animation, from 0 for its start to 1 for its end.
  void PoseAt(const Animation& animation, float progress);
  /// The pose stays.
  void Stop() { isPlaying = false; }
  bool IsLooping() const { return animation && plays <= 0; }
  void Advance(float seconds);

  /// Lets a slot show another of its displays; below 0, nothing. An animation that switches the slot itself
  /// goes on to do so. A part that moves by itself begins anew.
  void SetDisplay(int slot, int display);
  /// Replaces the displays of the slots with those of the first armature in another file. Slots are matched
  /// by name; those without a match keep their displays.
  void ReplaceSkin(const DataPtr& clothes);

  /// Moves and rotates a bone relative to its parent, in addition to the animation.
  struct BoneOffset {
    int bone = 0;
    Vec2 offset;
    /// In degrees, counter-clockwise.
    float turn = 0;

    bool operator==(const BoneOffset&) const = default;
  };
  void SetBoneOffset(const BoneOffset& push);

  /// Returns whether anything has changed since the last call.
  bool UpdatePose();
  /// From the coordinates of a bone to those of the armature, as of the last `UpdatePose`.
  const Affine& ToArmature(int bone) const { return skeleton.ToSkeleton(bone); }
  /// Adds what is to be seen, as of the last `UpdatePose`.
  void AddTo(SkeletonMesh& mesh, const Affine& placed = {}, const Color& tint = {}) const;

 private:
  struct Part;
  struct Clothes;

  void Start(const Animation& started, int count);
  const Attachment* DisplayAt(std::size_t slot) const;
  Part* FindPart(const Attachment* shown) const;
  /// Makes the armatures among the displays of a slot.
  void AddParts(const Clothes* owner, const DataPtr& from, const std::vector<Display>& source,
                std::vector<const Attachment*>& shown);
  /// Frees the clothes of which no slot is worn any more.
  void DropTakenOff();

  ModelPtr model;
  DataPtr data;
  Skeleton skeleton;

  const Animation* animation = nullptr;
  double time = 0;
  /// How often the animation plays; 0 for ever.
  int plays = 0;
  bool isPlaying = false;

  /// What each slot can show, and the number of what it does show while no animation switches it.
  Outfit outfit;
  std::vector<int> displays;
  /// Slots for which somebody has chosen.
  std::vector<char> isChosen;
  std::vector<BoneOffset> pushes;
  /// Armatures that slots can show.
  std::vector<std::unique_ptr<Part>> parts;
  std::vector<std::unique_ptr<Clothes>> clothes;
  /// What each slot has on; null for what the character's own file gives it.
  std::vector<const Clothes*> wornBySlot;
  bool hasChanged = true;
};

}  // namespace Plotvane::Skeletons::Dragonbones
