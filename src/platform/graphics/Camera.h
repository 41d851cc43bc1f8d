#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// An orthographic camera: the area of the world that an image shows. The x axis points right, the y axis up.
struct Camera {
  Vec2 position;
  /// Half the height of the visible area, in world units. The width follows from the image's aspect ratio.
  float size = 5;
  /// In radians, counterclockwise.
  float rotation = 0;

  /// Returns a camera that is centered on the rectangle and shows its full height. How much of the width is
  /// visible depends on the aspect ratio of the render target.
  static Camera FromRect(const Rect& rect) { return {rect.Center(), rect.height / 2}; }
  /// Returns a camera whose world units are pixels of the render target, with the origin in the lower left
  /// corner.
  static Camera PixelSpace(int width, int height) {
    return FromRect({0, 0, static_cast<float>(width), static_cast<float>(height)});
  }

  /// Returns the transform from world units to pixels of a render target with this size, with the origin in
  /// the lower left corner.
  Affine WorldToScreen(int width, int height) const;
  Vec2 WorldToScreen(Vec2 world, int width, int height) const {
    return WorldToScreen(width, height).Apply(world);
  }
  Vec2 ScreenToWorld(Vec2 pixel, int width, int height) const;
};

}  // namespace Plotvane
