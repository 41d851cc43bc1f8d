#include "scene/Tint.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

Color ApplySaturation(const Color& color, float saturation) {
  const float luma = 0.299F * color.r + 0.587F * color.g + 0.114F * color.b;
  return {std::lerp(luma, color.r, saturation), std::lerp(luma, color.g, saturation),
          std::lerp(luma, color.b, saturation), std::lerp(1.0F, color.a, saturation)};
}

void ChangingTint::Change(const Tint& target, float way, bool ends) {
  const float t = std::clamp(way, 0.0F, 1.0F);
  const auto mix = [t](float from, float to) { return std::lerp(from, to, t); };
  now = {{mix(start.color.r, target.color.r), mix(start.color.g, target.color.g),
          mix(start.color.b, target.color.b), mix(start.color.a, target.color.a)},
         mix(start.saturation, target.saturation)};
  if (ends) start = target;
}

}  // namespace Plotvane
