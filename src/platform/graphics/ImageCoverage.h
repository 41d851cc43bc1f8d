#pragma once

#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Image.h"

namespace Plotvane {

/// The opaque and the translucent areas of an image. Most images of a scene are largely transparent, and
/// skipping transparent pixels saves time, especially with software rendering.
struct ImageCoverage {
  /// A rectangle in texture coordinates. Adjacent areas have identical edge coordinates, so that there are no
  /// gaps between them.
  struct Area {
    Vec2 min, max;
  };
  /// Large areas that hide everything behind them. Small opaque areas aren't worth a separate draw call and
  /// count as translucent.
  std::vector<Area> opaque;
  /// All areas that are neither in `opaque` nor completely transparent.
  std::vector<Area> translucent{{{0, 0}, {1, 1}}};

  /// Returns the coverage of an image that wasn't analyzed: the whole image counts as translucent.
  static ImageCoverage Unknown() { return {}; }
  /// Finds the opaque and the translucent areas of an image. An area counts as opaque or transparent only if
  /// the texels around it are, too, because texture filtering blends neighboring texels.
  static ImageCoverage AnalyzeTransparency(const Image& image);

  bool NeedsBlending() const { return !translucent.empty(); }
};

}  // namespace Plotvane
