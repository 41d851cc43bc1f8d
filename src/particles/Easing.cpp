#include "particles/Easing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Plotvane::Particles {
namespace {

constexpr float Pi = std::numbers::pi_v<float>;

// Each family of curves is told by how it starts.
template <int Power>
float Polynomial(float t) {
  return t * Polynomial<Power - 1>(t);
}
template <>
float Polynomial<0>(float) {
  return 1;
}

float Sine(float t) {
  return 1 - std::cos(t * Pi / 2);
}

float Expo(float t) {
  return t <= 0 ? 0 : std::exp2(10 * (t - 1));
}

float Circ(float t) {
  return 1 - std::sqrt(std::max(0.0F, 1 - t * t));
}

/// The period is in hundredths, since it tells functions apart.
template <int Period>
float Elastic(float t) {
  if (t <= 0 || t >= 1) return t <= 0 ? 0 : 1;
  constexpr float period = Period / 100.0F;
  return -std::exp2(10 * (t - 1)) * std::sin((t - 1 - period / 4) * 2 * Pi / period);
}

float Back(float t) {
  return t * t * (2.70158F * t - 1.70158F);
}
float FartherBack(float t) {
  return t * t * (3.5949094F * t - 2.5949094F);
}

float Bounce(float t) {
  const float left = 1 - t;
  const auto arc = [left](float middle, float top) {
    return 1 - (7.5625F * (left - middle) * (left - middle) + top);
  };
  if (left < 1 / 2.75F) return arc(0, 0);
  if (left < 2 / 2.75F) return arc(1.5F / 2.75F, 0.75F);
  if (left < 2.5F / 2.75F) return arc(2.25F / 2.75F, 0.9375F);
  return arc(2.625F / 2.75F, 0.984375F);
}

using Curve = float (*)(float);

template <Curve Start>
float Out(float t) {
  return 1 - Start(1 - t);
}
template <Curve Start>
float InOut(float t) {
  return t < 0.5F ? Start(2 * t) / 2 : 1 - Start(2 - 2 * t) / 2;
}

struct Family {
  std::string_view name;
  Curve in, out, inOut;
};

template <Curve Start, Curve StartOfBoth = Start>
constexpr Family Named(std::string_view name) {
  return {name, Start, Out<Start>, InOut<StartOfBoth>};
}

constexpr Family Families[] = {
    Named<Polynomial<2>>("Quad"),
    Named<Polynomial<3>>("Cubic"),
    Named<Polynomial<4>>("Quart"),
    Named<Polynomial<5>>("Quint"),
    Named<Sine>("Sine"),
    Named<Expo>("Expo"),
    Named<Circ>("Circ"),
    Named<Elastic<30>, Elastic<45>>("Elastic"),
    Named<Back, FartherBack>("Back"),
    Named<Bounce>("Bounce"),
};

}  // namespace

Easing Easing::FromName(std::string_view name) {
  for (const Family& family : Families) {
    if (!name.ends_with(family.name)) continue;
    const std::string_view way = name.substr(0, name.size() - family.name.size());
    if (way == "easeIn") return {family.in};
    if (way == "easeOut") return {family.out};
    if (way == "easeInOut") return {family.inOut};
  }
  return {};
}

}  // namespace Plotvane::Particles
