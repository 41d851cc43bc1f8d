#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/Result.h"
#include "skeletons/Animation.h"
#include "skeletons/Attachment.h"
#include "skeletons/Pose.h"

namespace Plotvane::Skeletons {

/// What a bone inherits from its parent, apart from the position.
enum class Inherit { All, Nothing, NoRotation, NoScale, NoScaleOrReflection };

struct Bone {
  std::string name;
  /// Index of the parent, which comes earlier in the list of bones. Below 0 for a root.
  int parent = -1;
  float length = 0;
  Inherit inherit = Inherit::All;
  /// Whether the bone's position is relative to its parent. Otherwise it is relative to the skeleton.
  bool inheritsPosition = true;
  /// Whether the bone is active only while the current skin lists it.
  bool needsSkin = false;
  BonePose setup;
};

enum class BlendMode : unsigned char { Normal, Additive, Multiply, Screen };

/// A position in the draw order. It shows one attachment at a time, or none.
struct Slot {
  std::string name;
  int bone = 0;
  BlendMode blend = BlendMode::Normal;
  /// Only the colors are used: the attachment follows from `setupAttachment` and the current skin.
  SlotPose setup;
  /// The names of the attachments that the slot can show. Each skin can assign another attachment to a name.
  std::vector<std::string> attachments;
  /// Index in `attachments` of the one that the setup pose shows; below 0 for none.
  int setupAttachment = -1;
};

struct Skin {
  struct Entry {
    int slot = 0;
    /// Index in `Slot::attachments`.
    int name = 0;
    AttachmentPtr attachment;
  };
  std::string name;
  std::vector<Entry> entries;
  /// Bones and constraints that need a skin and are active with this one.
  std::vector<int> bones, constraints;
};

/// Inverse kinematics: rotates one or two bones so that they reach for the target bone.
struct IkConstraint {
  /// Whether stretching and compressing a bone scales its y axis as well.
  bool isUniform = false;
};

/// Makes bones copy the transform of the target bone.
struct TransformConstraint {
  /// Added to the values of the target. The position is a point in the target's coordinates.
  BonePose offset{.scaleX = 0, .scaleY = 0};
  /// Whether the poses, which are relative to the parents, are copied instead of the transforms in the
  /// skeleton.
  bool isLocal = false;
  /// Whether the values are added to those of the bones instead of replacing them.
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
  /// Added to the rotation of the bones, in degrees.
  float rotation = 0;
};

struct Constraint {
  std::string name;
  std::vector<int> bones;
  /// Index of a bone; for a path constraint, of a slot.
  int target = 0;
  /// Whether the constraint is active only while the current skin lists it.
  bool needsSkin = false;
  ConstraintPose setup;
  std::variant<IkConstraint, TransformConstraint, PathConstraint> kind;
};

/// One step of `Skeleton::Update`: computes the transform of a bone, or applies a constraint.
struct UpdateStep {
  enum class Kind : unsigned char { Bone, Constraint };
  Kind kind = Kind::Bone;
  int index = 0;
};

/// The content of a skeleton file. Any number of skeletons share it; it doesn't change after `Finish`.
struct Model {
  std::vector<Bone> bones;
  /// From back to front.
  std::vector<Slot> slots;
  /// The first one is the default skin: it provides the attachments that the current skin lacks.
  std::vector<Skin> skins;
  /// In the order in which they are applied.
  std::vector<Constraint> constraints;
  std::vector<Animation> animations;

  /// Created by `Finish`.
  std::vector<UpdateStep> updateSteps;

  // These return an index below 0, or null, if there is nothing with that name.
  int FindBone(std::string_view name) const;
  int FindSlot(std::string_view name) const;
  int FindSkin(std::string_view name) const;
  const Animation* FindAnimation(std::string_view name) const;

  /// Validates the model and prepares it for use. Call it once, after filling in everything else. Returns an
  /// empty string on success, otherwise what is wrong. Skeletons rely on the validation: they don't check any
  /// index.
  ErrorMessage Finish();
};
using ModelPtr = std::shared_ptr<const Model>;

}  // namespace Plotvane::Skeletons
