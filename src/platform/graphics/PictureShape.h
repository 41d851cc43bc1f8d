#pragma once

#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Image.h"

namespace Plotvane {

/// Where something is to be seen in a picture. Most pictures of a scene are cut out and largely transparent,
/// and every pixel that isn't drawn saves time, above all without a graphics card.
struct PictureShape {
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
  static PictureShape Of(const Image& image);
};

}  // namespace Plotvane
