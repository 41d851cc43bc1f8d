#include "engine/Easing.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "base/Curves.h"

namespace Plotvane {
namespace {

using namespace Curves;

/// Each family of curves has three variants: in, out and in-out.
constexpr std::size_t VariantsPerFamily = 3;
/// Curve families in the order of `Easing`, starting with `QuadIn`.
constexpr Family Families[] = {
    FamilyOf<Polynomial<2>>, FamilyOf<Polynomial<3>>, FamilyOf<Expo>,   FamilyOf<Back, BackForInOut>,
    FamilyOf<Sine>,          FamilyOf<Elastic<30>>,   FamilyOf<Bounce>,
};

/// Spring easing: overshoots 1, then settles there with a damped oscillation.
float Spring(float t) {
  const float progress = std::clamp(t, 0.0f, 1.0f);
  const float remaining = 1 - progress;
  const float angle = std::numbers::pi_v<float> * progress * (2.5f * progress * progress * progress + 0.2f);
  return (1 + 1.2f * remaining) * (progress + std::pow(remaining, 2.2f) * std::sin(angle));
}

}  // namespace

// Applies an easing curve, for example so that an animation starts or ends slowly. `progress`: the linear
// progress from 0 to 1.
float Ease(Easing easing, float progress) {
  if (easing == Easing::Linear) return progress;
  if (easing == Easing::Spring) return Spring(progress);
  // `Easing` lists the other curves by family: `QuadIn`, `QuadOut`, `QuadInOut`, `CubicIn` and so on.
  const auto index = static_cast<std::size_t>(easing) - static_cast<std::size_t>(Easing::QuadIn);
  const std::size_t family = index / VariantsPerFamily;
  const bool isKnown = family < std::size(Families);
  if (!isKnown) return progress;
  const auto& [in, out, inOut] = Families[family];
  switch (index % VariantsPerFamily) {
    case 0:
      return in(progress);
    case 1:
      return out(progress);
    default:
      return inOut(progress);
  }
}

}  // namespace Plotvane
