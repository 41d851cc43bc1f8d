#include "engine/Easing.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

namespace {

constexpr float Pi = 3.1415927f;
constexpr float TwoPi = 6.2831855f;

float Power2(float exponent) {
  return std::exp2(exponent);
}

float EaseOutBounce(float t) {
  constexpr float k = 7.5625f;
  if (t < 0.36363637f) return k * t * t;
  if (t < 0.72727275f) {
    t -= 0.54545456f;
    return k * t * t + 0.75f;
  }
  if (t < 0.90909094f) {
    t -= 0.8181818f;
    return k * t * t + 0.9375f;
  }
  t -= 0.95454544f;
  return k * t * t + 0.984375f;
}

float BackInOut(float t) {
  float s = 2 * t;
  if (s <= 1) return 0.5f * s * s * (3.5949094f * s - 2.5949094f);
  float a = s - 2;
  return 0.5f * (a * a * (3.5949094f * a + 2.5949094f) + 2);
}

float ElasticWave(float t) {
  return std::sin((t - 0.075f) * TwoPi / 0.3f);
}

float ElasticInOut(float t) {
  float s = 2 * t - 1;
  if (s < 0) return -0.5f * Power2(10 * s) * ElasticWave(s);
  return 0.5f * Power2(-10 * s) * ElasticWave(s) + 1;
}

float Spring(float t) {
  float c = std::clamp(t, 0.0f, 1.0f);
  float rest = 1 - c;
  return (1 + 1.2f * rest) * (c + std::pow(rest, 2.2f) * std::sin(Pi * c * (2.5f * c * c * c + 0.2f)));
}

}  // namespace

float Ease(Easing easing, float t) {
  float u = t - 1;
  switch (easing) {
    case Easing::Linear:
      return t;
    case Easing::QuadIn:
      return t * t;
    case Easing::QuadOut:
      return (2 - t) * t;
    case Easing::QuadInOut:
      return t < 0.5f ? 2 * t * t : (4 - 2 * t) * t - 1;
    case Easing::CubicIn:
      return t * t * t;
    case Easing::CubicOut:
      return u * u * u + 1;
    case Easing::CubicInOut:
      return t < 0.5f ? 4 * t * t * t : 4 * u * u * u + 1;
    case Easing::ExpoIn:
      return Power2(10 * u);
    case Easing::ExpoOut:
      return 1 - Power2(-10 * t);
    case Easing::ExpoInOut: {
      float a = 2 * t - 1;
      return t < 0.5f ? 0.5f * Power2(10 * a) : 0.5f * (2 - Power2(-10 * a));
    }
    case Easing::BackIn:
      return t * t * (2.70158f * t - 1.70158f);
    case Easing::BackOut:
      return u * u * (2.70158f * u + 1.70158f) + 1;
    case Easing::BackInOut:
      return BackInOut(t);
    case Easing::SineIn:
      return 1 - std::cos(t * Pi / 2);
    case Easing::SineOut:
      return std::sin(t * Pi / 2);
    case Easing::SineInOut:
      return -0.5f * (std::cos(Pi * t) - 1);
    case Easing::ElasticIn:
      return -Power2(10 * u) * ElasticWave(u);
    case Easing::ElasticOut:
      return Power2(-10 * t) * ElasticWave(t) + 1;
    case Easing::ElasticInOut:
      return ElasticInOut(t);
    case Easing::BounceIn:
      return 1 - EaseOutBounce(1 - t);
    case Easing::BounceOut:
      return EaseOutBounce(t);
    case Easing::BounceInOut:
      return t < 0.5f ? 0.5f * (1 - EaseOutBounce(1 - 2 * t)) : 0.5f * EaseOutBounce(2 * t - 1) + 0.5f;
    case Easing::Spring:
      return Spring(t);
  }
  return t;
}

}  // namespace Plotvane
