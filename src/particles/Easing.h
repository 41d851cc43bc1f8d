#pragma once

#include <string_view>

namespace Plotvane::Particles {

/// The curve of a change over a particle's life, named in bundle files.
struct Easing {
  /// "easeInQuad", "easeOutBounce" and the like; any other name gives an even change.
  static Easing FromName(std::string_view name);

  /// How much of the change is done after this part of the time. Some curves go beyond 0 and 1 on the way.
  float operator()(float progress) const { return curve(progress); }

  float (*curve)(float) = [](float progress) { return progress; };
};

}  // namespace Plotvane::Particles
