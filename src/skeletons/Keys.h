#pragma once

#include <cstddef>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons {

/// The interpolation between a key and the next one.
enum class Ease : unsigned char { Linear, Hold, Curve };

/// A keyframe of one animated number.
struct Key {
  float time = 0, value = 0;
  Ease ease = Ease::Linear;
  /// Only used by `Ease::Curve`: the control points of a cubic Bezier curve from this key to the next one. x
  /// is the time, y the value.
  Vec2 control1, control2;
};

/// Interpolates between the key `from` and the next key, which has the time `endTime` and the value
/// `endValue`. Returns the value at `time`.
float Interpolate(const Key& from, float endTime, float endValue, float time);

/// Returns the index of the last key that isn't later than `time`, or 0 if all are later. The keys must be
/// sorted by time.
template <class AnyKey>
std::size_t FindKey(const std::vector<AnyKey>& keys, float time) {
  std::size_t first = 0, count = keys.size();
  while (count > 1) {
    const std::size_t half = count / 2;
    if (keys[first + half].time <= time) first += half;
    count -= half;
  }
  return first;
}

/// Returns the animated value at `time`. Before the first key, this is the first key's value; after the last
/// key, it is the last key's value.
float ValueAt(const std::vector<Key>& keys, float time);

}  // namespace Plotvane::Skeletons
