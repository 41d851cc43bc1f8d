#pragma once

#include <vector>

#include "skeletons/JsonHelpers.h"
#include "skeletons/Keys.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A segment of an easing curve: a cubic Bezier curve. x is the elapsed fraction of the frame's duration, y
/// the interpolation factor between the frame's value and the next one.
struct CurveSegment {
  Vec2 start, control1, control2, end;
};

/// A keyframe of the file.
struct Frame {
  const Json* data = nullptr;
  /// The start and the duration of the frame, in seconds.
  float time = 0, duration = 0;
  /// Interpolation towards the next frame.
  Ease ease = Ease::Hold;
  /// The easing curve from (0, 0) to (1, 1), if `ease` is `Curve`.
  std::vector<CurveSegment> curve;
};

/// Reads the keyframes of a timeline. `frameRate`: frames per second. The file measures durations in frames.
std::vector<Frame> ReadFrames(const Json& frames, float frameRate);

/// Converts a frame to keys: one for each segment of its easing curve, or a single key if it has no curve.
/// The values of the keys are relative: 0 is the value of this frame, 1 that of the next one.
std::vector<Key> MakeRelativeKeys(const Frame& frame);

/// Creates the keys of a numeric property whose value is `values[i]` at `frames[i]`.
std::vector<Key> MakeKeys(const std::vector<Frame>& frames, const std::vector<float>& values);

}  // namespace Plotvane::Skeletons::Dragonbones
