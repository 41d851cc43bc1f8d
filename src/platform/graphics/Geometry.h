#pragma once

#include <numbers>
#include <optional>

namespace Plotvane {

inline constexpr float RadiansPerDegree = std::numbers::pi_v<float> / 180;

struct Vec2 {
  float x = 0, y = 0;

  Vec2 operator+(Vec2 other) const { return {x + other.x, y + other.y}; }
  Vec2 operator-(Vec2 other) const { return {x - other.x, y - other.y}; }
  Vec2 operator*(float factor) const { return {x * factor, y * factor}; }
  bool operator==(const Vec2&) const = default;
};

struct Vec4 {
  float x = 0, y = 0, z = 0, w = 0;

  bool operator==(const Vec4&) const = default;
};

/// Red, green, blue and alpha from 0 to 1. The colors aren't premultiplied by alpha.
struct Color {
  float r = 1, g = 1, b = 1, a = 1;

  Color operator*(const Color& other) const { return {r * other.r, g * other.g, b * other.b, a * other.a}; }
  bool operator==(const Color&) const = default;
};

/// `x` and `y` are the lower left corner.
struct Rect {
  float x = 0, y = 0, width = 0, height = 0;

  float Right() const { return x + width; }
  float Top() const { return y + height; }
  Vec2 Center() const { return {x + width / 2, y + height / 2}; }
  /// Also true if the width or the height is NaN.
  bool IsEmpty() const { return !(width > 0 && height > 0); }
  bool Contains(Vec2 point) const {
    return point.x >= x && point.x < Right() && point.y >= y && point.y < Top();
  }
  /// Returns the overlap of both rectangles. Its width or height is 0 if they don't overlap.
  Rect Intersect(const Rect& other) const;
  /// Returns the bounding box of both rectangles.
  Rect Unite(const Rect& other) const;
  /// Returns the rectangle extended by `margin.x` on the left and right, and by `margin.y` above and below.
  Rect WithMargin(Vec2 margin) const {
    return {x - margin.x, y - margin.y, width + 2 * margin.x, height + 2 * margin.y};
  }
  bool operator==(const Rect&) const = default;
};

/// A two-dimensional affine transform. (a, b) and (c, d) are the columns of its matrix, (x, y) is the
/// translation.
struct Affine {
  float a = 1, b = 0, c = 0, d = 1, x = 0, y = 0;

  static Affine Translation(Vec2 offset) { return {1, 0, 0, 1, offset.x, offset.y}; }
  static Affine Scaling(Vec2 factors) { return {factors.x, 0, 0, factors.y, 0, 0}; }
  /// Scales first, then rotates counterclockwise, then translates.
  static Affine FromPositionRotationScale(Vec2 position, float radians, Vec2 scale);

  Vec2 Apply(Vec2 point) const { return {a * point.x + c * point.y + x, b * point.x + d * point.y + y}; }
  /// `(outer * inner).Apply(p)` is `outer.Apply(inner.Apply(p))`.
  Affine operator*(const Affine& inner) const;
  /// Returns nothing if the transform can't be inverted, for example because its scale is 0.
  std::optional<Affine> Inverse() const;
  /// Returns the bounding box of the transformed rectangle.
  Rect TransformedBounds(const Rect& rect) const;
  bool operator==(const Affine&) const = default;
};

}  // namespace Plotvane
