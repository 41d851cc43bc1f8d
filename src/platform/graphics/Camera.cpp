#include "platform/graphics/Camera.h"

namespace Plotvane {

Affine Camera::WorldToScreen(int width, int height) const {
  const float pixelsPerUnit = static_cast<float>(height) / (2 * size);
  const Vec2 center{static_cast<float>(width) / 2, static_cast<float>(height) / 2};
  return Affine::FromPositionRotationScale(center, -rotation, {pixelsPerUnit, pixelsPerUnit}) *
         Affine::Translation(position * -1);
}

Vec2 Camera::ScreenToWorld(Vec2 pixel, int width, int height) const {
  const std::optional<Affine> inverse = WorldToScreen(width, height).Inverse();
  return inverse ? inverse->Apply(pixel) : position;
}

}  // namespace Plotvane
