#include "skeletons/dragonbones/Frames.h"

#include <algorithm>

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Reads an easing curve: a chain of cubic Bezier curves from (0, 0) to (1, 1). The file lists x and y of all
/// points between these two ends:
///
///   control1, control2                                  one segment, 4 numbers
///   control1, control2, joint, control1, control2       two segments, 10 numbers
std::vector<CurveSegment> ReadCurve(const std::vector<float>& numbers) {
  constexpr std::size_t ControlPointNumbers = 4, SegmentNumbers = 6;
  const bool isComplete =
      numbers.size() >= ControlPointNumbers && (numbers.size() - ControlPointNumbers) % SegmentNumbers == 0;
  Expect(isComplete, "an easing curve has the wrong number of points");

  std::vector<CurveSegment> segments;
  Vec2 start{0, 0};
  for (std::size_t i = 0; i < numbers.size(); i += SegmentNumbers) {
    const Vec2 control1{numbers[i], numbers[i + 1]}, control2{numbers[i + 2], numbers[i + 3]};
    const bool isLast = i + ControlPointNumbers == numbers.size();
    Vec2 end{1, 1};
    // Keys must be sorted by time, so a segment must not end before it starts.
    if (!isLast) end = {std::clamp(numbers[i + 4], start.x, 1.0F), numbers[i + 5]};
    segments.push_back({start, control1, control2, end});
    start = end;
  }
  return segments;
}

Vec2 Interpolate(Vec2 from, Vec2 to, float fraction) {
  return from + (to - from) * fraction;
}

/// Converts the file's "tweenEasing" to a curve. The number combines the type and the strength of the easing:
/// -1 to 0 is ease-in (slow start), 0 to 1 ease-out (slow end), and 1 to 2 ease-in-out.
CurveSegment MakeEasingCurve(float easing) {
  // With these control points, the curve is a straight line.
  constexpr Vec2 Linear1{1 / 3.0F, 1 / 3.0F}, Linear2{2 / 3.0F, 2 / 3.0F};
  // The control points for a `strength` of 1. A `strength` of 0 results in a straight line.
  Vec2 full1, full2;
  float strength = 0;
  if (easing < 0) {
    full1 = {Linear1.x, 0};
    full2 = {Linear2.x, Linear1.y};
    strength = -easing;
  } else if (easing <= 1) {
    full1 = {Linear1.x, Linear2.y};
    full2 = {Linear2.x, 1};
    strength = easing;
  } else {
    full1 = {0.36F, 0};
    full2 = {0.64F, 1};
    strength = easing - 1;
  }
  strength = std::min(strength, 1.0F);
  return {{0, 0}, Interpolate(Linear1, full1, strength), Interpolate(Linear2, full2, strength), {1, 1}};
}

/// Reads the interpolation between this frame and the next one.
void ReadEasing(const Json& data, Frame& frame) {
  const std::vector<float> curve = Numbers(data, "curve");
  const Json* easing = Find(data, "tweenEasing");
  // Exporters also write empty curves, which must be ignored.
  if (!curve.empty()) {
    frame.ease = Ease::Curve;
    frame.curve = ReadCurve(curve);
  } else if (!easing) {
    frame.ease = Ease::Hold;
  } else if (ToNumber(*easing) == 0) {
    frame.ease = Ease::Linear;
  } else {
    frame.ease = Ease::Curve;
    frame.curve = {MakeEasingCurve(ToNumber(*easing))};
  }
}

}  // namespace

// Reads the keyframes of an animation. The file contains only the duration of each frame. Its start is the
// sum of the previous durations.
std::vector<Frame> ReadFrames(const Json& list, float frameRate) {
  std::vector<Frame> frames;
  // Add up times in the file's units: sums of seconds would accumulate rounding errors in long animations.
  double start = 0;
  for (const Json& data : list) {
    const float duration = Number(data, "duration", 1);
    Expect(duration >= 0, "a frame has a negative duration");
    Frame& frame = frames.emplace_back();
    frame.data = &data;
    frame.time = static_cast<float>(start / frameRate);
    frame.duration = duration / frameRate;
    if (duration > 0) ReadEasing(data, frame);
    start += duration;
  }
  return frames;
}

// Creates the keys for the time between a frame and the next one: one for each segment of the frame's easing
// curve, or a single key if it has no curve. Their values are relative: 0 is the value of this frame, 1 that
// of the next one.
std::vector<Key> MakeRelativeKeys(const Frame& frame) {
  if (frame.ease != Ease::Curve) return {{.time = frame.time, .ease = frame.ease}};
  const auto toSeconds = [&](Vec2 point) { return Vec2{frame.time + point.x * frame.duration, point.y}; };
  std::vector<Key> keys;
  for (const CurveSegment& segment : frame.curve) {
    const Vec2 start = toSeconds(segment.start);
    keys.push_back({.time = start.x,
                    .value = start.y,
                    .ease = Ease::Curve,
                    .control1 = toSeconds(segment.control1),
                    .control2 = toSeconds(segment.control2)});
  }
  return keys;
}

// Creates the keys of a numeric property whose value is `values[i]` at `frames[i]`.
std::vector<Key> MakeKeys(const std::vector<Frame>& frames, const std::vector<float>& values) {
  std::vector<Key> keys;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const bool isLast = i + 1 == frames.size();
    const float value = values[i], change = isLast ? 0 : values[i + 1] - value;
    if (change == 0) {
      keys.push_back({.time = frames[i].time, .value = value, .ease = Ease::Hold});
      continue;
    }
    // Convert relative values from 0 to 1 to the range between the values of the two frames.
    for (Key key : MakeRelativeKeys(frames[i])) {
      key.value = value + change * key.value;
      key.control1.y = value + change * key.control1.y;
      key.control2.y = value + change * key.control2.y;
      keys.push_back(key);
    }
  }
  return keys;
}

}  // namespace Plotvane::Skeletons::Dragonbones
