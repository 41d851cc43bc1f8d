#pragma once

#include <cstddef>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane::Skeletons {

/// How a value goes on from a key to the next one.
enum class Ease : unsigned char { Linear, Hold, Curve };

struct Key {
  float time = 0, value = 0;
  Ease ease = Ease::Linear;
  /// For a curve, the control points of a cubic Bezier: x is a time, y a value.
  Vec2 control1, control2;
};

/// The value between a key and the next one, which stands at (endTime, endValue).
float Between(const Key& from, float endTime, float endValue, float time);

/// The last of the sorted keys that is not later than `time`; the first one when all are.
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

/// One number that changes over time: the last key's value stays.
float ValueAt(const std::vector<Key>& keys, float time);

}  // namespace Plotvane::Skeletons
