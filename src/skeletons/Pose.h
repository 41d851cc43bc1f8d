#pragma once

#include <cstdint>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons {

struct Attachment;

// Animations write to a pose, and `Skeleton::Update` reads it. To move a bone from code, change the pose in
// between.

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
  /// An offset for each influence of the attachment's shape. Empty if the shape isn't deformed.
  std::vector<Vec2> deform;
};

/// The animatable parameters of a constraint. Each kind of constraint uses only some of them.
struct ConstraintPose {
  // Inverse kinematics.
  float mix = 1, softness = 0;
  /// Booleans, stored as numbers so that channels can animate them. Values from 0.5 mean true.
  float bendsPositive = 1, compresses = 0, stretches = 0;
  // Transform and path constraints: the blend weight of each value, from 0 to 1.
  float mixRotate = 1, mixX = 1, mixY = 1, mixScaleX = 1, mixScaleY = 1, mixShearY = 1;
  // Path constraints.
  float position = 0, spacing = 0;
};

struct Pose {
  std::vector<BonePose> bones;
  std::vector<SlotPose> slots;
  std::vector<ConstraintPose> constraints;
  /// Slots from back to front; null for the order of the model. Owned by the animation that set it.
  const std::vector<std::uint16_t>* drawOrder = nullptr;
};

/// Interpolates towards another pose of the same model. `fraction`: 0 leaves the pose as it is, 1 makes it
/// equal to `target`. Values that can't be interpolated, such as attachments, are taken from `target`. Bones
/// rotate in the shorter direction.
void Blend(Pose& pose, const Pose& target, float fraction);

}  // namespace Plotvane::Skeletons
