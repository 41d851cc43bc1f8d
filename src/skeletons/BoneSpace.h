#pragma once

#include <cmath>
#include <numbers>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons {

constexpr float RadiansPerDegree = std::numbers::pi_v<float> / 180;

/// The unit vector at this angle, counterclockwise from the x axis.
inline Vec2 Direction(float degrees) {
  return {std::cos(degrees * RadiansPerDegree), std::sin(degrees * RadiansPerDegree)};
}
/// The angle of a vector in degrees, counterclockwise from the x axis.
inline float AngleOf(Vec2 direction) {
  return std::atan2(direction.y, direction.x) / RadiansPerDegree;
}
inline float Length(Vec2 vector) {
  return std::hypot(vector.x, vector.y);
}
/// Normalizes an angle to the range from -180 to 180 degrees.
inline float WrapDegrees(float degrees) {
  return std::remainder(degrees, 360.0F);
}
inline Vec2 AxisX(const Affine& transform) {
  return {transform.a, transform.b};
}
inline Vec2 AxisY(const Affine& transform) {
  return {transform.c, transform.d};
}
/// Negative if the transform mirrors.
inline float Determinant(const Affine& transform) {
  return transform.a * transform.d - transform.b * transform.c;
}

/// Applies the transform to a vector, without the translation.
Vec2 TransformDirection(const Affine& transform, Vec2 vector);
/// The rotation, scale and shear of a pose as a transform, without the position.
Affine Axes(const BonePose& pose);

/// The part of the parent's transform that a bone inherits according to `Bone::inherit`. Always includes the
/// translation.
Affine InheritedTransform(const Bone& bone, const Affine& parent);

/// Computes the transform of a bone from its pose and the transform of its parent. Both transforms map from
/// bone space to skeleton space.
Affine Compose(const Bone& bone, const Affine& parent, const BonePose& pose);

/// The inverse of `Compose`: computes the pose that results in this transform. Several poses can have the
/// same transform; the x axis is mirrored if it is in `previous`. Returns `previous` if the parent's
/// transform isn't invertible.
BonePose Decompose(const Bone& bone, const Affine& parent, const Affine& transform, const BonePose& previous);

}  // namespace Plotvane::Skeletons
