#pragma once

#include <cmath>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// How large an image appears on screen, and which area of it is visible.
struct ImageVisibility {
  /// Size of the whole image on screen, in pixels. Infinite if unknown.
  Vec2 sizeOnScreen{HUGE_VALF, HUGE_VALF};
  /// The visible area of the image, from 0 to 1.
  Rect area{0, 0, 1, 1};

  /// The larger size, and an area that contains both.
  ImageVisibility Unite(const ImageVisibility& other) const;
};

/// The scale, in sixteenths of its width and height, at which an image can be loaded without looking blurred
/// in this size on screen.
int ScaleInSixteenths(int width, int height, Vec2 pixels);
/// That part of a side, in whole pixels.
constexpr int PartOfSide(int side, int sixteenths) {
  return (side * sixteenths + 15) / 16;
}

/// The whole pixels of a picture that hold the part, counted from its upper left corner. They are cut along
/// the blocks in which files store pixels. All of it, where little would be left out.
struct PixelPart {
  int left, top, width, height;

  /// From 0 to 1, with y counted from below.
  Rect In(int pictureWidth, int pictureHeight) const;
};
PixelPart PixelsOf(const Rect& part, int width, int height);

}  // namespace Plotvane
