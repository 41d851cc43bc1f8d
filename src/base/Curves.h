#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

/// Easing functions. They map the progress of an animation, from 0 to 1, to the completed fraction of the
/// change.
///
/// Each family is defined by its ease-in curve, which starts slowly. The other curves are derived from it.
namespace Plotvane::Curves {

using Curve = float (*)(float progress);

/// Ease-out: the reversed ease-in curve, which ends slowly.
template <Curve EaseIn>
float Out(float t) {
  return 1 - EaseIn(1 - t);
}
/// Eases in during the first half and out during the second half.
template <Curve EaseIn>
float InOut(float t) {
  return t < 0.5F ? EaseIn(2 * t) / 2 : 1 - EaseIn(2 - 2 * t) / 2;
}

struct Family {
  Curve in, out, inOut;
};
/// `EaseInForInOut`: for families whose in-out curve is built from a different ease-in curve.
template <Curve EaseIn, Curve EaseInForInOut = EaseIn>
constexpr Family FamilyOf = {EaseIn, Out<EaseIn>, InOut<EaseInForInOut>};

/// The progress to the power of `Power`.
template <int Power>
float Polynomial(float t) {
  return t * Polynomial<Power - 1>(t);
}
template <>
inline float Polynomial<0>(float) {
  return 1;
}

inline float Sine(float t) {
  return 1 - std::cos(t * std::numbers::pi_v<float> / 2);
}

/// An exponential curve. Starts at 1/1024 instead of 0.
inline float Expo(float t) {
  return std::exp2(10 * (t - 1));
}

/// Circular easing: the curve is a quarter circle.
inline float Circ(float t) {
  return 1 - std::sqrt(std::max(0.0F, 1 - t * t));
}

/// An elastic curve: an oscillation whose amplitude grows towards the end. At the start, its value is close
/// to 0, but not exactly 0. `PeriodPercent`: the period of the oscillation in percent of the animation's
/// duration.
template <int PeriodPercent>
float Elastic(float t) {
  constexpr float period = PeriodPercent / 100.0F;
  return -std::exp2(10 * (t - 1)) * std::sin((t - 1 - period / 4) * 2 * std::numbers::pi_v<float> / period);
}

/// Undershoots: drops below 0 before it rises to 1.
inline float Back(float t) {
  return t * t * (2.70158F * t - 1.70158F);
}
/// Like `Back`, but with more undershoot, because in-out curves halve the amplitude.
inline float BackForInOut(float t) {
  return t * t * (3.5949094F * t - 2.5949094F);
}

/// Three bounces, each higher than the previous one, then a rise to 1. All four parts are parabolas.
inline float Bounce(float t) {
  const float remaining = 1 - t;
  const auto parabola = [remaining](float center, float offset) {
    return 1 - (7.5625F * (remaining - center) * (remaining - center) + offset);
  };
  if (remaining < 1 / 2.75F) return parabola(0, 0);
  if (remaining < 2 / 2.75F) return parabola(1.5F / 2.75F, 0.75F);
  if (remaining < 2.5F / 2.75F) return parabola(2.25F / 2.75F, 0.9375F);
  return parabola(2.625F / 2.75F, 0.984375F);
}

}  // namespace Plotvane::Curves
