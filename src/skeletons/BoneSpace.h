#pragma once

#include <cmath>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons {

/// Returns the unit vector that points in this direction, counterclockwise from the x axis.
inline Vec2 UnitVector(float degrees) {
  return {std::cos(degrees * RadiansPerDegree), std::sin(degrees * RadiansPerDegree)};
}
/// Returns the angle of a vector in degrees, counterclockwise from the x axis.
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
/// The determinant of the transform's matrix: negative if the transform mirrors.
inline float Determinant(const Affine& transform) {
  return transform.a * transform.d - transform.b * transform.c;
}

/// Transforms a direction: applies the transform without its translation.
Vec2 TransformDirection(const Affine& transform, Vec2 vector);
/// Converts the rotation, scale and shear of a pose to a transform. Ignores the position.
Affine ComputeAxes(const BonePose& pose);

/// Returns the parent's transform without the components that the bone doesn't inherit (see
/// `Bone::inheritMode`). Always includes the parent's translation.
Affine InheritedTransform(const Bone& bone, const Affine& parent);

/// Computes the transform of a bone from its pose and the transform of its parent. Both transforms map from
/// bone space to skeleton space.
Affine ComputeTransform(const Bone& bone, const Affine& parent, const BonePose& pose);

/// The inverse of `ComputeTransform`: computes a pose of the bone that results in `transform`. Several poses
/// can have the same transform, with different signs of `scaleX`; the result has the same sign as `previous`.
/// Returns `previous` if the parent's transform isn't invertible.
BonePose ComputePose(const Bone& bone, const Affine& parent, const Affine& transform,
                     const BonePose& previous);

}  // namespace Plotvane::Skeletons
