#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

/// Curves of changes over time, from 0 to 1. Each family is told by how it starts.
namespace Plotvane::Curves {

using Curve = float (*)(float progress);

/// Ends as the other one starts.
template <Curve Start>
float Out(float t) {
  return 1 - Start(1 - t);
}
template <Curve Start>
float InOut(float t) {
  return t < 0.5F ? Start(2 * t) / 2 : 1 - Start(2 - 2 * t) / 2;
}

struct Family {
  Curve in, out, inOut;
};
template <Curve Start, Curve StartOfBoth = Start>
constexpr Family FamilyOf = {Start, Out<Start>, InOut<StartOfBoth>};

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

/// Begins a thousandth above 0.
inline float Expo(float t) {
  return std::exp2(10 * (t - 1));
}

inline float Circ(float t) {
  return 1 - std::sqrt(std::max(0.0F, 1 - t * t));
}

/// Begins next to 0. The period is in hundredths, since it tells functions apart.
template <int Period>
float Elastic(float t) {
  constexpr float period = Period / 100.0F;
  return -std::exp2(10 * (t - 1)) * std::sin((t - 1 - period / 4) * 2 * std::numbers::pi_v<float> / period);
}

inline float Back(float t) {
  return t * t * (2.70158F * t - 1.70158F);
}
/// Overshoots more than `Back`, for the curve that combines in and out.
inline float BackForInOut(float t) {
  return t * t * (3.5949094F * t - 2.5949094F);
}

inline float Bounce(float t) {
  const float left = 1 - t;
  const auto arc = [left](float middle, float top) {
    return 1 - (7.5625F * (left - middle) * (left - middle) + top);
  };
  if (left < 1 / 2.75F) return arc(0, 0);
  if (left < 2 / 2.75F) return arc(1.5F / 2.75F, 0.75F);
  if (left < 2.5F / 2.75F) return arc(2.25F / 2.75F, 0.9375F);
  return arc(2.625F / 2.75F, 0.984375F);
}

}  // namespace Plotvane::Curves
