#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// Returns a color with less saturation: 1 leaves the color as it is, 0 gives its gray. Alpha also approaches
/// 1 as the saturation approaches 0.
Color ApplySaturation(const Color& color, float saturation);

/// Change of color that a scene layer or a scene object applies to all images in it.
struct Tint {
  /// Multiplied with the color of the images.
  Color color;
  float saturation = 1;

  Tint operator*(const Tint& other) const { return {color * other.color, saturation * other.saturation}; }
  bool operator==(const Tint&) const = default;
};

/// A tint that is interpolated over time.
class AnimatedTint {
 public:
  const Tint& Current() const { return current; }
  void Set(const Tint& tint) { current = start = tint; }
  /// Interpolates from the end of the last finished change to `target`. `fraction` is clamped to 0 to 1. With
  /// `isFinalStep`, the next change starts from `target`.
  void ChangeTowards(const Tint& target, float fraction, bool isFinalStep);

 private:
  Tint current, start;
};

}  // namespace Plotvane
