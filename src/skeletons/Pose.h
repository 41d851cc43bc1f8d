#pragma once

#include <cstdint>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons {

struct Attachment;

// What animations move. Everything else reads it: whoever wants a hand elsewhere writes it here, between the
// animation and `Skeleton::Update`.

/// A bone as its parent sees it; angles in degrees, counter-clockwise, y up.
struct BonePose {
  float x = 0, y = 0, rotation = 0, scaleX = 1, scaleY = 1, shearX = 0, shearY = 0;
};

struct SlotPose {
  /// What becomes of white; may lie beyond 0 and 1.
  float r = 1, g = 1, b = 1, a = 1;
  /// What becomes of black.
  float darkR = 0, darkG = 0, darkB = 0;
  /// Null when the slot shows nothing.
  const Attachment* attachment = nullptr;
  /// Moves each influence of the attachment's shape; empty for none.
  std::vector<Vec2> deform;
};

/// Numbers of all kinds of constraints; each uses its own.
struct ConstraintPose {
  // Reaching for a target.
  float mix = 1, softness = 0;
  /// From 0.5 on, yes.
  float bendsPositive = 1, compresses = 0, stretches = 0;
  // Following a bone or a path.
  float mixRotate = 1, mixX = 1, mixY = 1, mixScaleX = 1, mixScaleY = 1, mixShearY = 1;
  // Along a path.
  float position = 0, spacing = 0;
};

struct Pose {
  std::vector<BonePose> bones;
  std::vector<SlotPose> slots;
  std::vector<ConstraintPose> constraints;
  /// Slots from back to front; null for the order of the model. Lies in the animation.
  const std::vector<std::uint16_t>* drawOrder = nullptr;
};

/// Moves the pose towards another of the same model; turns take the shorter way.
void Blend(Pose& pose, const Pose& towards, float share);

}  // namespace Plotvane::Skeletons
