#pragma once

#include <cmath>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// What is seen of a picture.
struct PictureView {
  /// How many pixels of the screen the whole picture takes. Any number, when nobody knows.
  Vec2 pixels{HUGE_VALF, HUGE_VALF};
  /// Where what is seen of it lies, from 0 to 1.
  Rect part{0, 0, 1, 1};

  /// For somebody who sees both.
  PictureView Unite(const PictureView& other) const;
};

/// How many sixteenths of its width and height a picture needs that is shown in so many pixels: whoever sees
/// it must not miss the rest.
int SixteenthsFor(int width, int height, Vec2 pixels);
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
