#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// A video on one layer. It stands here because a command of the story can place one as well as a layout can.
struct VideoDescription : NodeDescription {
  /// Where each frame holds its transparency: nowhere else than usual, in its right half, in its lower half.
  enum class SeparateAlpha : std::int32_t { Interleaved, AlphaOnRight, AlphaOnBottom };

  std::string path, layer;
  bool loop = false;
  /// The lower left corner; the middle along an axis whose size follows from the other one.
  float x = 0, y = 0;
  /// One that is 0 follows from the other and the shape of the video.
  float w = 0, h = 0;
  float r = 1, g = 1, b = 1, a = 1;
  SeparateAlpha separateAlpha = SeparateAlpha::Interleaved;

  using Base = NodeDescription;
  static constexpr auto Fields() {
    return Members(
        Field{"path", &VideoDescription::path}, Field{"layer", &VideoDescription::layer},
        Field{"loop", &VideoDescription::loop}, Field{"x", &VideoDescription::x},
        Field{"y", &VideoDescription::y}, Field{"w", &VideoDescription::w}, Field{"h", &VideoDescription::h},
        Field{"r", &VideoDescription::r}, Field{"g", &VideoDescription::g}, Field{"b", &VideoDescription::b},
        Field{"a", &VideoDescription::a}, Field{"separateAlpha", &VideoDescription::separateAlpha});
  }
};

constexpr auto NamesOf(VideoDescription::SeparateAlpha) {
  return std::to_array<std::string_view>({"Interleaved", "AlphaOnRight", "AlphaOnBottom"});
}

}  // namespace Plotvane::Scene2DNodes
