#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// Describes a video. Declared separately from `VideoNode`, because the `Video` command also creates such a
/// description.
struct VideoDescription : NodeDescription {
  /// Location of the alpha channel in each frame: interleaved with the colors, or as a grayscale image in the
  /// right or lower half of the frame.
  enum class SeparateAlpha : std::int32_t { Interleaved, AlphaOnRight, AlphaOnBottom };

  std::string path, layer;
  bool loop = false;
  /// The lower left corner of the video. If `w` is 0, `x` is the video's horizontal center instead; if `h` is
  /// 0, `y` is its vertical center.
  float x = 0, y = 0;
  /// Width and height. If one of them is 0, it is computed from the other one and the video's aspect ratio.
  float w = 0, h = 0;
  float r = 1, g = 1, b = 1, a = 1;
  SeparateAlpha separateAlpha = SeparateAlpha::Interleaved;

  using Base = NodeDescription;
  static constexpr auto Fields = Members(
      Field{"path", &VideoDescription::path}, Field{"layer", &VideoDescription::layer},
      Field{"loop", &VideoDescription::loop}, Field{"x", &VideoDescription::x},
      Field{"y", &VideoDescription::y}, Field{"w", &VideoDescription::w}, Field{"h", &VideoDescription::h},
      Field{"r", &VideoDescription::r}, Field{"g", &VideoDescription::g}, Field{"b", &VideoDescription::b},
      Field{"a", &VideoDescription::a}, Field{"separateAlpha", &VideoDescription::separateAlpha});
};

constexpr auto NamesOf(VideoDescription::SeparateAlpha) {
  return std::to_array<std::string_view>({"Interleaved", "AlphaOnRight", "AlphaOnBottom"});
}

}  // namespace Plotvane::Scene2DNodes
