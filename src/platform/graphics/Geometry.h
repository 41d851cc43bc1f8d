#pragma once

#include <optional>

namespace Plotvane {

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

/// Red, green, blue and alpha as stored in pictures, 0 to 1, not premultiplied.
struct Color {
  float r = 1, g = 1, b = 1, a = 1;

  Color operator*(const Color& other) const { return {r * other.r, g * other.g, b * other.b, a * other.a}; }
  bool operator==(const Color&) const = default;
};

/// x and y are the lower left corner.
struct Rect {
  float x = 0, y = 0, width = 0, height = 0;

  float Right() const { return x + width; }
  float Top() const { return y + height; }
  Vec2 Center() const { return {x + width / 2, y + height / 2}; }
  bool Contains(Vec2 point) const {
    return point.x >= x && point.x < Right() && point.y >= y && point.y < Top();
  }
  /// The common part; without one, a rectangle of no size.
  Rect Intersect(const Rect& other) const;
  /// The smallest rectangle that holds both.
  Rect Unite(const Rect& other) const;
  bool operator==(const Rect&) const = default;
};

/// An affine map of the plane: first column (a, b), second column (c, d), then the shift (x, y).
struct Affine {
  float a = 1, b = 0, c = 0, d = 1, x = 0, y = 0;

  static Affine Translation(Vec2 offset) { return {1, 0, 0, 1, offset.x, offset.y}; }
  static Affine Scaling(Vec2 factors) { return {factors.x, 0, 0, factors.y, 0, 0}; }
  /// Scales first, then turns counter-clockwise, then shifts.
  static Affine Placement(Vec2 position, float radians, Vec2 scale);

  Vec2 Apply(Vec2 point) const { return {a * point.x + c * point.y + x, b * point.x + d * point.y + y}; }
  /// `(outer * inner).Apply(p)` is `outer.Apply(inner.Apply(p))`.
  Affine operator*(const Affine& inner) const;
  /// Absent when the map flattens the plane, as a scale of 0 does.
  std::optional<Affine> Inverse() const;
  /// The box around the mapped rectangle.
  Rect Bounds(const Rect& rect) const;
  bool operator==(const Affine&) const = default;
};

}  // namespace Plotvane
