#pragma once

#include <array>
#include <string_view>

namespace Plotvane {

/// Easing functions of animations. Files store the numbers, so the order must not change.
enum class Easing {
  Linear,
  QuadIn,
  QuadOut,
  QuadInOut,
  CubicIn,
  CubicOut,
  CubicInOut,
  ExpoIn,
  ExpoOut,
  ExpoInOut,
  BackIn,
  BackOut,
  BackInOut,
  SineIn,
  SineOut,
  SineInOut,
  ElasticIn,
  ElasticOut,
  ElasticInOut,
  BounceIn,
  BounceOut,
  BounceInOut,
  Spring,
};

constexpr auto NamesOf(Easing) {
  return std::to_array<std::string_view>(
      {"Linear",       "QuadIn",   "QuadOut",   "QuadInOut",   "CubicIn",   "CubicOut",
       "CubicInOut",   "ExpoIn",   "ExpoOut",   "ExpoInOut",   "BackIn",    "BackOut",
       "BackInOut",    "SineIn",   "SineOut",   "SineInOut",   "ElasticIn", "ElasticOut",
       "ElasticInOut", "BounceIn", "BounceOut", "BounceInOut", "Spring"});
}

}  // namespace Plotvane
