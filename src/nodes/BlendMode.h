#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/graphics/Material.h"

namespace Plotvane::Scene2DNodes {

/// How a picture's colours meet those behind it.
enum class BlendMode : std::int32_t {
  Normal,
  Darken,
  Multiply,
  ColorBurn,
  LinearBurn,
  Lighten,
  Screen,
  ColorDodge,
  LinearDodge,
  Overlay,
  SoftLight,
  HardLight,
  VividLight,
  LinearLight,
};

constexpr auto NamesOf(BlendMode) {
  return std::to_array<std::string_view>({"Normal", "Darken", "Multiply", "ColorBurn", "LinearBurn",
                                          "Lighten", "Screen", "ColorDodge", "LinearDodge", "Overlay",
                                          "SoftLight", "HardLight", "VividLight", "LinearLight"});
}

/// How a blend mode is drawn. The shaders' side of it is "include/Blend.glsl".
struct BlendPasses {
  struct Pass {
    /// Makes the shader put out what the blend state needs for the mode.
    const char* keyword;
    BlendState blend;
  };

  static BlendPasses Of(BlendMode mode);

  std::vector<Pass> passes;
  /// Whether colours beyond black and white may remain, which would spoil the blending of later pictures.
  bool exceedsRange = false;
};

}  // namespace Plotvane::Scene2DNodes
