#pragma once

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// What part of the world a picture shows, without perspective. x goes right, y up.
struct Camera {
  Vec2 position;
  /// Half the height that is seen, in world units; the width follows from the picture's shape.
  float size = 5;
  float rotation = 0;

  /// A camera that sees the rectangle from edge to edge when the target has its shape.
  static Camera Showing(const Rect& rect) { return {rect.Center(), rect.height / 2}; }
  /// World units are the target's pixels, with the origin in its lower left corner.
  static Camera Pixels(int width, int height) {
    return Showing({0, 0, static_cast<float>(width), static_cast<float>(height)});
  }

  /// From the world to the pixels of a target of that size, the origin in its lower left corner.
  Affine WorldToScreen(int width, int height) const;
  Vec2 WorldToScreen(Vec2 world, int width, int height) const {
    return WorldToScreen(width, height).Apply(world);
  }
  Vec2 ScreenToWorld(Vec2 pixel, int width, int height) const;
};

}  // namespace Plotvane
