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

/// The components of its parent's transform that a bone inherits, except the position (see
/// `Bone::inheritsPosition`).
enum class InheritMode { All, Nothing, NoRotation, NoScale, NoScaleOrReflection };

struct Bone {
  std::string name;
  /// Index of the parent, which comes earlier in `Model::bones`; -1 for a root bone.
  int parent = -1;
  float length = 0;
  InheritMode inheritMode = InheritMode::All;
  /// If true, the bone's position is relative to its parent; if false, to the skeleton.
  bool inheritsPosition = true;
  /// If true, the bone is only active with skins that list it in `Skin::bones`.
  bool needsSkin = false;
  BonePose setupPose;
};

enum class BlendMode : unsigned char { Normal, Additive, Multiply, Screen };

/// A layer of the skeleton, attached to a bone. It shows one attachment at a time, such as an image, or none.
struct Slot {
  std::string name;
  int bone = 0;
  BlendMode blend = BlendMode::Normal;
  /// The slot's colors in the setup pose. The attachment isn't stored in this member: it depends on
  /// `setupAttachment` and the current skin.
  SlotPose setupPose;
  /// The names of the attachments that the slot can show. Each skin can map a name to a different attachment.
  std::vector<std::string> attachments;
  /// The attachment in the setup pose, as an index in `attachments`; -1 for none.
  int setupAttachment = -1;
};

struct Skin {
  struct Entry {
    int slot = 0;
    /// Index in `Slot::attachments`.
    int nameIndex = 0;
    AttachmentPtr attachment;
  };
  std::string name;
  std::vector<Entry> entries;
  /// The bones and constraints with `needsSkin` that this skin activates.
  std::vector<int> bones, constraints;
};

/// Inverse kinematics: rotates one or two bones so that their end reaches the target bone, if possible.
struct IkConstraint {
  /// Whether a bone that is stretched or compressed towards the target also becomes wider or narrower.
  bool isUniform = false;
};

/// Copies the transform of the target bone, or parts of it, to other bones.
struct TransformConstraint {
  /// Added to the transform of the target. Unless `isLocal` is set, the position is in the target's bone
  /// space.
  BonePose offset{.scaleX = 0, .scaleY = 0};
  /// If true, copies the target's pose relative to its parent; if false, its transform in skeleton space.
  bool isLocal = false;
  /// If true, the target's values are added to those of the bones; if false, they replace them.
  bool isRelative = false;
};

/// Aligns bones along a path: the attachment of the target slot.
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
  /// If true, the constraint is only active with skins that list it in `Skin::constraints`.
  bool needsSkin = false;
  ConstraintPose setupPose;
  std::variant<IkConstraint, TransformConstraint, PathConstraint> kind;
};

/// One step of `Skeleton::Update`: computes the transform of a bone, or applies a constraint.
struct UpdateStep {
  enum class Kind : unsigned char { Bone, Constraint };
  Kind kind = Kind::Bone;
  int index = 0;
};

/// The content of a skeleton file. Immutable after `FinishLoading`, so that several skeletons can share it.
struct Model {
  std::vector<Bone> bones;
  /// In draw order, from back to front.
  std::vector<Slot> slots;
  /// The first one is the default skin: it provides the attachments that the current skin lacks.
  std::vector<Skin> skins;
  /// Constraints are applied in this order.
  std::vector<Constraint> constraints;
  std::vector<Animation> animations;

  /// The steps of `Skeleton::Update`, computed by `FinishLoading`.
  std::vector<UpdateStep> updateSteps;

  // These functions return the index of the part with this name, or -1 if the name is unknown.

  int FindBone(std::string_view name) const;
  int FindSlot(std::string_view name) const;
  int FindSkin(std::string_view name) const;
  /// Returns null if the name is unknown.
  const Animation* FindAnimation(std::string_view name) const;

  /// Validates the model and computes `updateSteps`. Must be called once, after all other members have been
  /// set. Returns an empty string on success, otherwise an error message. `Skeleton` relies on this
  /// validation and doesn't check indices.
  ErrorMessage FinishLoading();
};
using ModelPtr = std::shared_ptr<const Model>;

}  // namespace Plotvane::Skeletons
