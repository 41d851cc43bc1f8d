#pragma once

#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Image.h"

namespace Plotvane {

/// The opaque and the translucent areas of an image. Most images of a scene are largely transparent, and
/// skipping transparent pixels saves time, above all without a graphics card.
struct ImageCoverage {
  /// In texture coordinates. Neighbours share their edges exactly.
  struct Part {
    Vec2 from, to;
  };
  /// Hides all that lies behind. Only larger parts are worth being drawn apart.
  std::vector<Part> opaque;
  /// All else that is not wholly transparent.
  std::vector<Part> translucent{{{0, 0}, {1, 1}}};

  /// A pixel on screen is mixed from texels up to one beyond its place, so these count too. Beyond its edges
  /// the picture is taken to go on as it ends.
  static ImageCoverage Of(const Image& image);
};

}  // namespace Plotvane
