#pragma once

#include <cmath>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// How large an image appears on screen, and which area of it is visible.
struct ImageVisibility {
  /// Size of the whole image on screen, in pixels. Infinite if unknown.
  Vec2 sizeOnScreen{HUGE_VALF, HUGE_VALF};
  /// The visible area in relative coordinates: the whole image reaches from 0 to 1.
  Rect area{0, 0, 1, 1};

  static ImageVisibility WholeImageAtFullSize() { return {}; }

  /// Returns the bounding box of both areas and the larger size on screen.
  ImageVisibility CombinedWith(const ImageVisibility& other) const;
};

/// Returns the scale at which an image must be loaded to look sharp at this size on screen, in sixteenths of
/// the full size. The minimum is 4.
int ComputeScaleInSixteenths(int width, int height, Vec2 sizeOnScreen);

/// Scales the width or height of an image and rounds it up to whole pixels.
constexpr int ScaleSideLength(int sideLength, int scaleInSixteenths) {
  return (sideLength * scaleInSixteenths + 15) / 16;
}

/// An area of an image in pixels. The origin is the image's upper left corner.
struct PixelArea {
  int left, top, width, height;

  /// Converts the area to relative coordinates (0 to 1) with the origin in the lower left corner.
  Rect ToRelative(int imageWidth, int imageHeight) const;
};

/// Returns the area of an image that must be loaded if only `visibleArea` (in relative coordinates) is
/// visible. Returns the whole image if cropping would hardly save memory.
PixelArea ComputeCrop(const Rect& visibleArea, int imageWidth, int imageHeight);

}  // namespace Plotvane
