#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons {
namespace {

bool KeepsOwnSize(Inherit inherit) {
  return inherit == Inherit::NoScale || inherit == Inherit::NoScaleOrReflection;
}

/// The parent's stretch along its x axis and across it, without its turn.
Affine Stretch(const Affine& parent) {
  const float along = Length(AxisX(parent));
  if (along == 0) return {0, 0, 0, Length(AxisY(parent)), 0, 0};
  const float across = std::abs(Determinant(parent)) / along;
  const Vec2 x = AxisX(parent) * (1 / along);
  const float mixed = (along - across) * x.x * x.y;
  return {along * x.x * x.x + across * x.y * x.y, mixed, mixed, along * x.y * x.y + across * x.x * x.x, 0, 0};
}

/// Turned as the parent turns that direction, and of size 1.
Affine Unscaled(const Affine& parent, float rotation, bool mayMirror) {
  const Vec2 own = Direction(rotation);
  Vec2 x = TransformDirection(parent, own);
  const float length = Length(x);
  x = length > 0 ? x * (1 / length) : own;
  const float side = mayMirror && Determinant(parent) < 0 ? -1.0F : 1.0F;
  return {x.x, x.y, -x.y * side, x.x * side, 0, 0};
}

}  // namespace

Affine Axes(const BonePose& pose) {
  const Vec2 x = Direction(pose.rotation + pose.shearX) * pose.scaleX;
  const Vec2 y = Direction(pose.rotation + 90 + pose.shearY) * pose.scaleY;
  return {x.x, x.y, y.x, y.y, 0, 0};
}

Vec2 TransformDirection(const Affine& map, Vec2 vector) {
  return {map.a * vector.x + map.c * vector.y, map.b * vector.x + map.d * vector.y};
}

Affine Inherited(const Bone& bone, const Affine& parent) {
  Affine axes = parent;
  if (bone.inherit == Inherit::Nothing) axes = {};
  if (bone.inherit == Inherit::NoRotation) axes = Stretch(parent);
  const float size = Length(AxisX(parent));
  if (KeepsOwnSize(bone.inherit) && size > 0) axes = Affine::Scaling({1 / size, 1 / size}) * parent;
  axes.x = parent.x;
  axes.y = parent.y;
  return axes;
}

Affine Compose(const Bone& bone, const Affine& parent, const BonePose& pose) {
  Affine placed;
  if (KeepsOwnSize(bone.inherit)) {
    BonePose unturned = pose;
    unturned.rotation = 0;
    placed = Unscaled(parent, pose.rotation, bone.inherit == Inherit::NoScale) * Axes(unturned);
  } else {
    Affine axes = Inherited(bone, parent);
    axes.x = axes.y = 0;
    placed = axes * Axes(pose);
  }
  const Vec2 place = bone.inheritsPosition ? parent.Apply({pose.x, pose.y}) : Vec2{pose.x, pose.y};
  placed.x = place.x;
  placed.y = place.y;
  return placed;
}

BonePose Decompose(const Bone& bone, const Affine& parent, const Affine& placed, const BonePose& before) {
  BonePose pose = before;
  const std::optional<Affine> toParent = parent.Inverse();
  if (!toParent) return pose;
  const Vec2 place = bone.inheritsPosition ? toParent->Apply({placed.x, placed.y}) : Vec2{placed.x, placed.y};
  pose.x = place.x;
  pose.y = place.y;

  Affine axes = Inherited(bone, parent);
  float turned = 0;
  if (KeepsOwnSize(bone.inherit)) {
    turned = AngleOf(TransformDirection(*toParent, AxisX(placed) * (before.scaleX < 0 ? -1.0F : 1.0F)));
    axes = Unscaled(parent, turned, bone.inherit == Inherit::NoScale);
  }
  const std::optional<Affine> toOwn = axes.Inverse();
  if (!toOwn) return pose;
  const Affine own = *toOwn * placed;
  Vec2 x = AxisX(own), y = AxisY(own);
  pose.scaleX = Length(x);
  if (before.scaleX < 0) {
    pose.scaleX = -pose.scaleX;
    x = x * -1;
  }
  pose.scaleY = Length(y);
  if (x.x * y.y - x.y * y.x < 0) {
    pose.scaleY = -pose.scaleY;
    y = y * -1;
  }
  const float rotation = AngleOf(x);
  pose.rotation = turned + rotation;
  pose.shearX = 0;
  pose.shearY = WrapDegrees(AngleOf(y) - rotation - 90);
  return pose;
}

}  // namespace Plotvane::Skeletons
