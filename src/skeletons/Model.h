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

/// The components of the parent's transform that a bone inherits, apart from the position.
enum class Inherit { All, Nothing, NoRotation, NoScale, NoScaleOrReflection };

struct Bone {
  std::string name;
  /// Index of the parent, which comes earlier in `Model::bones`; -1 for a root bone.
  int parent = -1;
  float length = 0;
  Inherit inherit = Inherit::All;
  /// Whether the bone's position is relative to its parent instead of the skeleton.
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
  /// Only the colors are used: `setupAttachment` and the current skin determine the attachment.
  SlotPose setup;
  /// The names of the attachments that the slot can show. Each skin can map a name to a different attachment.
  std::vector<std::string> attachments;
  /// The attachment in the setup pose, as an index in `attachments`; -1 for none.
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
  /// The bones and constraints with `needsSkin` that this skin activates.
  std::vector<int> bones, constraints;
};

/// Inverse kinematics: rotates one or two bones so that their end reaches the target bone, if possible.
struct IkConstraint {
  /// Whether stretching and compressing a bone scales its y axis as well.
  bool isUniform = false;
};

/// Copies the transform of the target bone to other bones.
struct TransformConstraint {
  /// Added to the transform of the target. Unless `isLocal` is set, the position is in the target's bone
  /// space.
  BonePose offset{.scaleX = 0, .scaleY = 0};
  /// Whether to copy the pose relative to the parent instead of the transform in skeleton space.
  bool isLocal = false;
  /// Whether to add the target's values to those of the bones instead of replacing them.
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
  /// Index of the target bone. For a path constraint, index of the target slot.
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

/// The content of a skeleton file. Immutable after `Finish`, so that several skeletons can share it.
struct Model {
  std::vector<Bone> bones;
  /// From back to front.
  std::vector<Slot> slots;
  /// The first one is the default skin: it provides the attachments that the current skin lacks.
  std::vector<Skin> skins;
  /// In the order in which they are applied.
  std::vector<Constraint> constraints;
  std::vector<Animation> animations;

  /// Computed by `Finish`.
  std::vector<UpdateStep> updateSteps;

  // These functions return -1 or null if the name is unknown.

  int FindBone(std::string_view name) const;
  int FindSlot(std::string_view name) const;
  int FindSkin(std::string_view name) const;
  const Animation* FindAnimation(std::string_view name) const;

  /// Validates the model and computes `updateSteps`. Must be called once, after all other members have been
  /// set. Returns an empty string on success, otherwise an error message. `Skeleton` relies on this
  /// validation and doesn't check indices.
  ErrorMessage Finish();
};
using ModelPtr = std::shared_ptr<const Model>;

}  // namespace Plotvane::Skeletons
