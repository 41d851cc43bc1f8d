#pragma once

#include <cmath>
#include <numbers>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons {

constexpr float RadiansPerDegree = std::numbers::pi_v<float> / 180;

inline Vec2 Direction(float degrees) {
  return {std::cos(degrees * RadiansPerDegree), std::sin(degrees * RadiansPerDegree)};
}
inline float AngleOf(Vec2 direction) {
  return std::atan2(direction.y, direction.x) / RadiansPerDegree;
}
inline float Length(Vec2 vector) {
  return std::hypot(vector.x, vector.y);
}
/// The same angle between -180 and 180 degrees.
inline float WrapDegrees(float degrees) {
  return std::remainder(degrees, 360.0F);
}
inline Vec2 AxisX(const Affine& map) {
  return {map.a, map.b};
}
inline Vec2 AxisY(const Affine& map) {
  return {map.c, map.d};
}
inline float Determinant(const Affine& map) {
  return map.a * map.d - map.b * map.c;
}

/// Applies the transform to a vector, without the translation.
Vec2 TransformDirection(const Affine& map, Vec2 vector);
/// The axes of a bone by its own pose alone.
Affine Axes(const BonePose& pose);

/// What a bone's own turn and size go through: what it takes over of its parent's axes. The place is that of
/// the parent.
Affine Inherited(const Bone& bone, const Affine& parent);

/// Where a bone lies for its pose.
Affine Compose(const Bone& bone, const Affine& parent, const BonePose& pose);

/// The pose that puts a bone there; what can't be told from the place stays as `before`.
BonePose Decompose(const Bone& bone, const Affine& parent, const Affine& placed, const BonePose& before);

}  // namespace Plotvane::Skeletons
