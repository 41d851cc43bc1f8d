#pragma once

#include <cstdint>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons {

struct Attachment;

// A pose holds the values that animations change. `Skeleton::Update` computes the bones' transforms from it.
// To move a bone from code, change the pose after applying the animation and before calling `Update`.

/// The transform of a bone relative to its parent. Angles are in degrees, counterclockwise; y points up.
struct BonePose {
  float x = 0, y = 0, rotation = 0, scaleX = 1, scaleY = 1, shearX = 0, shearY = 0;
};

struct SlotPose {
  /// The light color of a two-color tint, which replaces white. Values below 0 and above 1 are allowed.
  float r = 1, g = 1, b = 1, a = 1;
  /// The dark color of a two-color tint, which replaces black.
  float darkR = 0, darkG = 0, darkB = 0;
  /// Null if the slot shows nothing.
  const Attachment* attachment = nullptr;
  /// Deforms the attachment: `deform[i]` is added to the position of `Shape::influences[i]`. Empty if the
  /// attachment isn't deformed.
  std::vector<Vec2> deform;
};

/// The animatable parameters of a constraint. Each kind of constraint uses only some of them.
struct ConstraintPose {
  /// For inverse kinematics. `mix`: the fraction of the rotation to apply. `softness`: how far before its
  /// maximum reach a limb begins to slow down, so that it doesn't snap straight.
  float mix = 1, softness = 0;
  /// For inverse kinematics: booleans, stored as numbers so that they can be animated like other values.
  /// Values of 0.5 and above mean true.
  float bendsPositive = 1, compresses = 0, stretches = 0;
  /// For transform and path constraints: how much of each value to apply, from 0 to 1.
  float mixRotate = 1, mixX = 1, mixY = 1, mixScaleX = 1, mixScaleY = 1, mixShearY = 1;
  /// For path constraints: the distance of the first bone from the start of the path, and the spacing between
  /// the bones. The modes of `PathConstraint` determine how both are interpreted.
  float position = 0, spacing = 0;
};

struct Pose {
  std::vector<BonePose> bones;
  std::vector<SlotPose> slots;
  std::vector<ConstraintPose> constraints;
  /// Indices of the slots from back to front; null for the order of `Model::slots`. The list belongs to the
  /// animation that set it.
  const std::vector<std::uint16_t>* drawOrder = nullptr;

  /// Returns the index of the slot that is drawn at this position of the draw order. Position 0 is at the
  /// back.
  int SlotAtDrawIndex(std::size_t drawIndex) const {
    return drawOrder ? (*drawOrder)[drawIndex] : static_cast<int>(drawIndex);
  }
};

/// Interpolates towards another pose of the same model. `fraction`: 0 leaves the pose as it is, 1 makes it
/// equal to `target`. Values that can't be interpolated, such as attachments, are taken from `target`. Bones
/// rotate in the shorter direction.
void Blend(Pose& pose, const Pose& target, float fraction);

}  // namespace Plotvane::Skeletons
