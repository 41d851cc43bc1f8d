#include "platform/graphics/Geometry.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

Rect Rect::Intersect(const Rect& other) const {
  const float left = std::max(x, other.x), bottom = std::max(y, other.y);
  return {left, bottom, std::max(0.0f, std::min(Right(), other.Right()) - left),
          std::max(0.0f, std::min(Top(), other.Top()) - bottom)};
}

Rect Rect::Unite(const Rect& other) const {
  const float left = std::min(x, other.x), bottom = std::min(y, other.y);
  return {left, bottom, std::max(Right(), other.Right()) - left, std::max(Top(), other.Top()) - bottom};
}

Affine Affine::FromPositionRotationScale(Vec2 position, float radians, Vec2 scale) {
  const float cosine = std::cos(radians), sine = std::sin(radians);
  return {cosine * scale.x, sine * scale.x, -sine * scale.y, cosine * scale.y, position.x, position.y};
}

Affine Affine::operator*(const Affine& inner) const {
  const Vec2 translation = Apply({inner.x, inner.y});
  return {a * inner.a + c * inner.b,
          b * inner.a + d * inner.b,
          a * inner.c + c * inner.d,
          b * inner.c + d * inner.d,
          translation.x,
          translation.y};
}

std::optional<Affine> Affine::Inverse() const {
  const float determinant = a * d - b * c;
  if (determinant == 0 || !std::isfinite(1 / determinant)) return std::nullopt;
  const float factor = 1 / determinant;
  Affine inverse{d * factor, -b * factor, -c * factor, a * factor, 0, 0};
  const Vec2 translation = inverse.Apply({x, y});
  inverse.x = -translation.x;
  inverse.y = -translation.y;
  return inverse;
}

Rect Affine::TransformedBounds(const Rect& rect) const {
  const Vec2 corners[] = {Apply({rect.x, rect.y}), Apply({rect.Right(), rect.y}), Apply({rect.x, rect.Top()}),
                          Apply({rect.Right(), rect.Top()})};
  Vec2 min = corners[0], max = corners[0];
  for (const Vec2 corner : corners) {
    min = {std::min(min.x, corner.x), std::min(min.y, corner.y)};
    max = {std::max(max.x, corner.x), std::max(max.y, corner.y)};
  }
  return {min.x, min.y, max.x - min.x, max.y - min.y};
}

}  // namespace Plotvane
