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

Affine Affine::Placement(Vec2 position, float radians, Vec2 scale) {
  const float cosine = std::cos(radians), sine = std::sin(radians);
  return {cosine * scale.x, sine * scale.x, -sine * scale.y, cosine * scale.y, position.x, position.y};
}

Affine Affine::operator*(const Affine& inner) const {
  const Vec2 shift = Apply({inner.x, inner.y});
  return {a * inner.a + c * inner.b,
          b * inner.a + d * inner.b,
          a * inner.c + c * inner.d,
          b * inner.c + d * inner.d,
          shift.x,
          shift.y};
}

std::optional<Affine> Affine::Inverse() const {
  const float determinant = a * d - b * c;
  if (determinant == 0 || !std::isfinite(1 / determinant)) return std::nullopt;
  const float factor = 1 / determinant;
  Affine result{d * factor, -b * factor, -c * factor, a * factor, 0, 0};
  const Vec2 shift = result.Apply({x, y});
  result.x = -shift.x;
  result.y = -shift.y;
  return result;
}

Rect Affine::Bounds(const Rect& rect) const {
  const Vec2 corners[] = {Apply({rect.x, rect.y}), Apply({rect.Right(), rect.y}), Apply({rect.x, rect.Top()}),
                          Apply({rect.Right(), rect.Top()})};
  Vec2 low = corners[0], high = corners[0];
  for (const Vec2 corner : corners) {
    low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
    high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}

}  // namespace Plotvane
