#include "nodes/BoneTouch.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace Plotvane::Scene2DNodes {
namespace {

constexpr float RadiansPerDegree = std::numbers::pi_v<float> / 180;
/// Limits and radii up to here count as none.
constexpr float Least = 0.01F;

/// The same angle, between half a turn clockwise and half a turn counter-clockwise.
float NormalizeAngle(float radians) {
  return std::remainder(radians, 2 * std::numbers::pi_v<float>);
}

Vec2 Rotate(Vec2 vector, float sine, float cosine) {
  return {vector.x * cosine - vector.y * sine, vector.x * sine + vector.y * cosine};
}

/// A push grows weaker towards the limit.
float Push(float offset, float way, float limit) {
  const float gain = limit > 0 ? 1 - std::abs(offset / limit) : 0;
  return std::clamp(offset + gain * way, -limit, limit);
}

}  // namespace

BoneTouch::BoneTouch(const std::vector<Interaction>& interactions, const Armature& armature) {
  const Skeletons::Model& model = *armature.GetModel().model;
  for (const Interaction& interaction : interactions) {
    const int bone = model.FindBone(interaction.bone);
    if (bone < 0 || model.bones[bone].parent < 0) continue;
    Bone& touched = bones.emplace_back();
    touched.settings = interaction;
    touched.settings.limitX = std::max(interaction.limitX, 0.0F);
    touched.settings.limitY = std::max(interaction.limitY, 0.0F);
    touched.bone = bone;
    touched.parent = model.bones[bone].parent;
  }
  std::ranges::reverse(bones);
}

void BoneTouch::Update(float seconds, std::span<const Pointer> pointers, Armature& armature) {
  for (const Pointer& pointer : pointers) {
    // A step may come more than once in a frame: the press that has taken a bone takes no second one.
    const bool isBusy = std::ranges::find(bones, pointer.id, &Bone::holder) != bones.end();
    if (pointer.isPressed && pointer.place && !isBusy) Take(pointer, armature);
  }
  for (Bone& bone : bones) {
    const auto holder = std::ranges::find(pointers, bone.holder, &Pointer::id);
    if (holder == pointers.end()) {
      bone.holder.reset();
      Swing(bone, seconds);
    } else if (holder->place) {
      Drag(bone, *holder->place, armature);
    }
    armature.SetBoneOffset({bone.bone, bone.offset, bone.turn / RadiansPerDegree});
  }
}

void BoneTouch::Take(const Pointer& pointer, const Armature& armature) {
  for (Bone& bone : bones) {
    if (bone.holder) continue;
    const Affine& placed = armature.ToArmature(bone.bone);
    const Interaction& settings = bone.settings;
    const Vec2 way = *pointer.place - Vec2{placed.x, placed.y};
    const auto& area = settings.interactArea;
    const bool isInArea =
        area && Rect{area->x - area->w / 2, area->y - area->h / 2, area->w, area->h}.Contains(way);
    const float radius = settings.interactRadius;
    if (isInArea || (radius > Least && std::hypot(way.x, way.y) < radius)) {
      bone.holder = pointer.id;
      bone.held = *pointer.place;
      return;
    }
  }
}

void BoneTouch::Drag(Bone& bone, Vec2 to, const Armature& armature) {
  const Vec2 from = std::exchange(bone.held, to);
  const Interaction& settings = bone.settings;
  if (settings.limitX > Least || settings.limitY > Least) {
    // The limits hold in the armature, whichever way the parent is turned.
    const Affine& parent = armature.ToArmature(bone.parent);
    const float angle = std::atan2(parent.b, parent.a), sine = std::sin(angle), cosine = std::cos(angle);
    const Vec2 way = (to - from) * (settings.weight * 0.3F);
    const Vec2 offset = Rotate(bone.offset, sine, cosine);
    bone.offset = Rotate({Push(offset.x, way.x, settings.limitX), Push(offset.y, way.y, settings.limitY)},
                         -sine, cosine);
  }
  if (settings.limitR > Least) {
    const Affine& placed = armature.ToArmature(bone.bone);
    const auto angleTo = [&](Vec2 point) { return std::atan2(point.y - placed.y, point.x - placed.x); };
    const float limit = settings.limitR * RadiansPerDegree;
    const float turn = bone.turn + settings.weight * NormalizeAngle(angleTo(to) - angleTo(from));
    bone.turn = std::clamp(NormalizeAngle(turn), -limit, limit);
  }
}

void BoneTouch::Swing(Bone& bone, float seconds) {
  constexpr float step = 1 / 60.0F;
  const float keep = bone.settings.wobbleFactor, pull = bone.settings.wobbleSpeed;
  for (bone.pendingTime += std::min(seconds, 1.0F); bone.pendingTime > step; bone.pendingTime -= step) {
    bone.speed = bone.speed * keep - bone.offset * pull;
    bone.turnSpeed = bone.turnSpeed * keep - bone.turn * pull;
    bone.offset = bone.offset + bone.speed;
    bone.turn += bone.turnSpeed;
  }
  // A spring at rest costs nothing, and one that was set up to swing ever wider starts anew.
  const float motion = std::abs(bone.offset.x) + std::abs(bone.offset.y) + std::abs(bone.turn) +
                       std::abs(bone.speed.x) + std::abs(bone.speed.y) + std::abs(bone.turnSpeed);
  if (motion > 1e-4F && motion < 1e6F) return;
  bone.offset = bone.speed = {};
  bone.turn = bone.turnSpeed = 0;
}

}  // namespace Plotvane::Scene2DNodes
