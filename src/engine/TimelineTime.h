#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

// Timelines measure time in whole milliseconds.

namespace Plotvane {

constexpr float MsToSeconds = 0.001f;

/// Converts seconds to milliseconds. Returns the smallest integer if the result is out of range.
inline int ToMs(float seconds) {
  // Largest float below 1000. Existing stories are timed with this factor, which makes one second 999 ms.
  constexpr float secondsToMs = 999.99994f;
  constexpr float intLimit = 2147483648.0f;  // 2^31
  const float ms = seconds * secondsToMs;
  const bool fitsInt = ms > -intLimit && ms < intLimit;
  return fitsInt ? static_cast<int>(ms) : std::numeric_limits<int>::min();
}

/// Saturating addition: the largest or smallest integer if the result is out of range.
inline int AddMs(int a, int b) {
  using Limits = std::numeric_limits<int>;
  return static_cast<int>(std::clamp<std::int64_t>(std::int64_t{a} + b, Limits::min(), Limits::max()));
}

}  // namespace Plotvane
