#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// Scales the saturation of a color: 1 leaves the color unchanged, 0 returns a gray of the same brightness.
/// Alpha also approaches 1 as the saturation approaches 0.
Color ApplySaturation(const Color& color, float saturation);

/// Color adjustment that a scene layer or object applies to all of its images.
struct Tint {
  /// Multiplied with the color of the images.
  Color color;
  float saturation = 1;

  Tint operator*(const Tint& other) const { return {color * other.color, saturation * other.saturation}; }
  bool operator==(const Tint&) const = default;
};

class AnimatedTint {
 public:
  const Tint& Current() const { return current; }
  void Set(const Tint& tint) { current = start = tint; }
  /// Performs one step of a color change to `target`. `progress` is 0 at the start of the change and 1 at
  /// `target`; other values are clamped to this range. `isFinalStep` ends the change: the next one starts at
  /// `target`.
  void InterpolateTowards(const Tint& target, float progress, bool isFinalStep);

 private:
  Tint current, start;
};

}  // namespace Plotvane
