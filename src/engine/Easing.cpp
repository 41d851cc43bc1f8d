#include "engine/Easing.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

#include "base/Curves.h"

namespace Plotvane {
namespace {

using namespace Curves;

/// In the order of their numbers, from 1 on.
constexpr Family Families[] = {
    FamilyOf<Polynomial<2>>, FamilyOf<Polynomial<3>>, FamilyOf<Expo>,   FamilyOf<Back, FartherBack>,
    FamilyOf<Sine>,          FamilyOf<Elastic<30>>,   FamilyOf<Bounce>,
};

float Spring(float t) {
  const float c = std::clamp(t, 0.0f, 1.0f), rest = 1 - c;
  return (1 + 1.2f * rest) *
         (c + std::pow(rest, 2.2f) * std::sin(std::numbers::pi_v<float> * c * (2.5f * c * c * c + 0.2f)));
}

}  // namespace

float Ease(Easing easing, float t) {
  if (easing == Easing::Spring) return Spring(t);
  const auto number = static_cast<std::size_t>(easing) - 1;
  if (number >= 3 * std::size(Families)) return t;
  const auto& [in, out, inOut] = Families[number / 3];
  return (number % 3 == 0 ? in : number % 3 == 1 ? out : inOut)(t);
}

}  // namespace Plotvane
