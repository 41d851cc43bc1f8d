#include "skeletons/Keys.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Skeletons {
namespace {

float Cubic(float start, float leaving, float arriving, float end, float s) {
  const float r = 1 - s;
  return r * r * r * start + 3 * r * r * s * leaving + 3 * r * s * s * arriving + s * s * s * end;
}

}  // namespace

float Between(const Key& from, float endTime, float endValue, float time) {
  if (from.ease == Ease::Hold || time <= from.time) return from.value;
  if (time >= endTime) return endValue;
  if (from.ease == Ease::Linear)
    return from.value + (endValue - from.value) * (time - from.time) / (endTime - from.time);

  // Inner points outside the two times would make the curve turn back.
  const float leaving = std::clamp(from.control1.x, from.time, endTime);
  const float arriving = std::clamp(from.control2.x, from.time, endTime);
  float low = 0, high = 1, s = (time - from.time) / (endTime - from.time);
  for (int i = 0; i < 20; ++i) {
    const float error = Cubic(from.time, leaving, arriving, endTime, s) - time;
    if (std::abs(error) < 1e-5F * (endTime - from.time)) break;
    (error < 0 ? low : high) = s;
    const float r = 1 - s;
    const float slope =
        3 * (r * r * (leaving - from.time) + 2 * r * s * (arriving - leaving) + s * s * (endTime - arriving));
    const float next = s - error / slope;
    s = next > low && next < high ? next : (low + high) / 2;
  }
  return Cubic(from.value, from.control1.y, from.control2.y, endValue, s);
}

float ValueAt(const std::vector<Key>& keys, float time) {
  const std::size_t i = FindKey(keys, time);
  if (i + 1 == keys.size()) return keys[i].value;
  return Between(keys[i], keys[i + 1].time, keys[i + 1].value, time);
}

}  // namespace Plotvane::Skeletons
