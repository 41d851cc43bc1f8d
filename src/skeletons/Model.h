#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "skeletons/Animation.h"
#include "skeletons/Attachment.h"
#include "skeletons/Pose.h"

namespace Plotvane::Skeletons {

/// What a bone takes over from its parent apart from its place.
enum class Inherit { All, Nothing, NoRotation, NoScale, NoScaleOrReflection };

struct Bone {
  std::string name;
  /// Stands before it in the list; below 0 for none.
  int parent = -1;
  float length = 0;
  Inherit inherit = Inherit::All;
  /// Off: the parent doesn't carry its position either.
  bool inheritsPosition = true;
  /// Works only while a skin that names it is worn.
  bool needsSkin = false;
  BonePose setup;
};

enum class BlendMode : unsigned char { Normal, Additive, Multiply, Screen };

/// A place in the order of drawing that shows one attachment at a time.
struct Slot {
  std::string name;
  int bone = 0;
  BlendMode blend = BlendMode::Normal;
  /// Colours alone: what it shows follows from `setupAttachment` and the skin.
  SlotPose setup;
  /// Names under which skins hold what it can show.
  std::vector<std::string> attachments;
  /// The attachment in the setup pose, as an index in `attachments`; below 0 for none.
  int setupAttachment = -1;
};

struct Skin {
  struct Entry {
    int slot = 0;
    /// In `Slot::attachments`.
    int name = 0;
    AttachmentPtr attachment;
  };
  std::string name;
  std::vector<Entry> entries;
  /// What works only while the skin is worn.
  std::vector<int> bones, constraints;
};

/// Inverse kinematics: rotates one or two bones so that they reach for the target bone.
struct IkConstraint {
  /// Stretching and compressing change the height as well.
  bool isUniform = false;
};

/// Makes bones copy the transform of the target bone.
struct TransformConstraint {
  /// Added to what the target has; the position is a point that the target sees.
  BonePose offset{.scaleX = 0, .scaleY = 0};
  bool isLocal = false;
  /// Adds to what the bones have instead of replacing it.
  bool isRelative = false;
};

/// Aligns bones along the path that the target slot shows.
struct PathConstraint {
  enum class Position { Fixed, Percent };
  enum class Spacing { Length, Fixed, Percent };
  enum class Rotation { Tangent, Chain, ChainScale };
  Position positionMode = Position::Percent;
  Spacing spacingMode = Spacing::Length;
  Rotation rotationMode = Rotation::Tangent;
  /// Added to the turn of the bones.
  float rotation = 0;
};

struct Constraint {
  std::string name;
  std::vector<int> bones;
  /// A bone, or for a path a slot.
  int target = 0;
  bool needsSkin = false;
  ConstraintPose setup;
  std::variant<IkConstraint, TransformConstraint, PathConstraint> kind;
};

/// All that a skeleton file says, for any number of skeletons. It never changes once it is finished.
struct Model {
  std::vector<Bone> bones;
  /// From back to front.
  std::vector<Slot> slots;
  /// What the worn skin lacks is taken from the first one.
  std::vector<Skin> skins;
  /// In the order in which they work.
  std::vector<Constraint> constraints;
  std::vector<Animation> animations;

  /// The order in which bones find their place in the world: a bone's number, or the complement of that of a
  /// constraint. `Finish` makes it.
  std::vector<int> steps;

  /// Below 0, or null, when there is none of that name.
  int FindBone(std::string_view name) const;
  int FindSlot(std::string_view name) const;
  int FindSkin(std::string_view name) const;
  const Animation* FindAnimation(std::string_view name) const;

  /// To be called once by whoever filled the model: gives what is wrong with it, or nothing when every number
  /// in it can be relied on.
  std::string Finish();
};
using ModelPtr = std::shared_ptr<const Model>;

}  // namespace Plotvane::Skeletons
