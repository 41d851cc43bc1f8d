#pragma once

#include <string_view>

namespace Plotvane::Particles {

/// An easing curve, for example for the size of a particle during its lifetime. Bundle files refer to curves
/// by name.
struct Easing {
  /// Finds a curve such as "easeInQuad" or "easeOutBounce". Returns a linear curve if the name is unknown.
  static Easing FromName(std::string_view name);

  /// Returns the eased progress. Some curves overshoot the range from 0 to 1.
  float operator()(float progress) const { return curve(progress); }

  float (*curve)(float) = [](float progress) { return progress; };
};

}  // namespace Plotvane::Particles
