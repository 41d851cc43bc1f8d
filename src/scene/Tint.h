#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// The colour with its channels moved towards their common grey; 1 leaves it, 0 gives the grey itself.
/// Alpha moves towards 1 by the same measure.
Color ApplySaturation(const Color& color, float saturation);

/// What a scene layer or a placed object does to the colours of the pictures in it.
struct Tint {
  Color color;
  float saturation = 1;

  Tint operator*(const Tint& other) const { return {color * other.color, saturation * other.saturation}; }
  bool operator==(const Tint&) const = default;
};

/// A tint that changes over time. A change runs from where the last finished one ended.
class ChangingTint {
 public:
  const Tint& Now() const { return now; }
  void Set(const Tint& tint) { now = start = tint; }
  /// Goes a part of the way to `target`; outside 0 to 1 it counts as the nearer end. With `ends` the next
  /// change starts from there.
  void Change(const Tint& target, float way, bool ends);

 private:
  Tint now, start;
};

}  // namespace Plotvane
