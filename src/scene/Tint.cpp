/*
 * Blends linearly between two values, both to desaturate a color towards its gray and to animate a
 * tint.
 */
#include "scene/Tint.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {
namespace {

Color Lerp(const Color& from, const Color& to, float fraction) {
  return {std::lerp(from.r, to.r, fraction), std::lerp(from.g, to.g, fraction),
          std::lerp(from.b, to.b, fraction), std::lerp(from.a, to.a, fraction)};
}

}  // namespace

Color ApplySaturation(const Color& color, float saturation) {
  const float luma = 0.299F * color.r + 0.587F * color.g + 0.114F * color.b;
  return Lerp({luma, luma, luma, 1}, color, saturation);
}

void AnimatedTint::InterpolateTowards(const Tint& target, float progress, bool isFinalStep) {
  const float clamped = std::clamp(progress, 0.0F, 1.0F);
  // Blends from `start`, not from `current`, so steps don't accumulate: with saturation going from
  // 1 to 0, progress 0.5 gives 0.5 however many steps came before.
  current = {Lerp(start.color, target.color, clamped),
             std::lerp(start.saturation, target.saturation, clamped)};
  if (isFinalStep) start = target;
}

}  // namespace Plotvane
