#include "skeletons/Keys.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Skeletons {
namespace {

/// Returns one coordinate of a cubic Bezier curve at `t`, which goes from 0 at the start to 1 at the end.
float CubicBezier(float start, float control1, float control2, float end, float t) {
  const float r = 1 - t;
  return r * r * r * start + 3 * r * r * t * control1 + 3 * r * t * t * control2 + t * t * t * end;
}

/// The derivative of `CubicBezier` with respect to `t`.
float CubicBezierSlope(float start, float control1, float control2, float end, float t) {
  const float r = 1 - t;
  return 3 * (r * r * (control1 - start) + 2 * r * t * (control2 - control1) + t * t * (end - control2));
}

/// Finds the parameter `t`, from 0 to 1, at which a Bezier curve reaches `time`. `start`, `control1`,
/// `control2` and `end` are the times of the curve's four points. Uses Newton's method, with bisection as a
/// fallback for steps that would leave the range in which the solution lies.
float FindCurveParameter(float start, float control1, float control2, float end, float time) {
  constexpr int MaxIterations = 20;
  constexpr float RelativeTolerance = 1e-5F;
  float low = 0, high = 1;
  float t = (time - start) / (end - start);
  for (int i = 0; i < MaxIterations; ++i) {
    const float error = CubicBezier(start, control1, control2, end, t) - time;
    if (std::abs(error) < RelativeTolerance * (end - start)) break;
    if (error < 0) {
      low = t;
    } else {
      high = t;
    }
    const float next = t - error / CubicBezierSlope(start, control1, control2, end, t);
    const bool isInRange = next > low && next < high;
    t = isInRange ? next : (low + high) / 2;
  }
  return t;
}

}  // namespace

// Returns the animated value at `time`, which lies between the keyframe `from` and the next one.
float Interpolate(const Key& from, float endTime, float endValue, float time) {
  if (from.ease == Ease::Hold || time <= from.time) return from.value;
  if (time >= endTime) return endValue;
  if (from.ease == Ease::Linear)
    return from.value + (endValue - from.value) * (time - from.time) / (endTime - from.time);

  // Keep the control points between the two keys. Otherwise, the curve could have several values at the same
  // time.
  const float controlTime1 = std::clamp(from.control1.x, from.time, endTime);
  const float controlTime2 = std::clamp(from.control2.x, from.time, endTime);
  const float t = FindCurveParameter(from.time, controlTime1, controlTime2, endTime, time);
  return CubicBezier(from.value, from.control1.y, from.control2.y, endValue, t);
}

float ValueAt(const std::vector<Key>& keys, float time) {
  const std::size_t i = FindKey(keys, time);
  if (i + 1 == keys.size()) return keys[i].value;
  return Interpolate(keys[i], keys[i + 1].time, keys[i + 1].value, time);
}

}  // namespace Plotvane::Skeletons
