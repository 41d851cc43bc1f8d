#include "nodes/BoneDragging.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Plotvane::Scene2DNodes {
namespace {

/// Limits and radii up to this value are treated as 0.
constexpr float ZeroTolerance = 0.01F;
/// Distance that a bone with a weight of 1 moves per unit of pointer movement.
constexpr float PointerSensitivity = 0.3F;
constexpr float SpringStepSeconds = 1 / 60.0F;

/// Wraps an angle to the range from -pi to pi.
float NormalizeAngle(float radians) {
  return std::remainder(radians, 2 * std::numbers::pi_v<float>);
}

Vec2 RotateVector(Vec2 vector, float sine, float cosine) {
  return {vector.x * cosine - vector.y * sine, vector.x * sine + vector.y * cosine};
}

/// Adds a movement to an offset and clamps the result to the range from -limit to limit. The movement is
/// damped more strongly near the limits.
float MoveWithinLimit(float offset, float movement, float limit) {
  const float gain = limit > 0 ? 1 - std::abs(offset / limit) : 0;
  return std::clamp(offset + gain * movement, -limit, limit);
}

/// Whether a press at `position`, which is relative to the bone, grabs the bone.
bool IsInTouchArea(Vec2 position, const BoneDragging::Interaction& settings) {
  const auto& area = settings.interactArea;
  const bool isInRectangle =
      area && Rect{area->x - area->w / 2, area->y - area->h / 2, area->w, area->h}.Contains(position);
  const float radius = settings.interactRadius;
  const bool isInCircle = radius > ZeroTolerance && std::hypot(position.x, position.y) < radius;
  return isInRectangle || isInCircle;
}

}  // namespace

// Collects the bones of a character that the player can drag. Skips bones that the character doesn't have.
// Also skips its root bone, because a bone is moved relative to its parent.
BoneDragging::BoneDragging(const std::vector<Interaction>& interactions, const Armature& armature) {
  const Skeletons::Model& model = *armature.GetModel().skeleton;
  for (const Interaction& interaction : interactions) {
    const int index = model.FindBone(interaction.bone);
    if (index < 0) continue;
    const int parentIndex = model.bones[index].parent;
    const bool isRoot = parentIndex < 0;
    if (isRoot) continue;
    Bone& bone = bones.emplace_back();
    bone.settings = interaction;
    bone.settings.limitX = std::max(interaction.limitX, 0.0F);
    bone.settings.limitY = std::max(interaction.limitY, 0.0F);
    bone.index = index;
    bone.parentIndex = parentIndex;
  }
  // `interactions` is sorted from back to front. Reverse the bones, so that a press grabs the frontmost one.
  std::ranges::reverse(bones);
}

// Lets the player drag parts of a character with the mouse or with fingers: a new press grabs a bone, the
// bone follows the pointer, and it swings back when it is released.
void BoneDragging::Update(float seconds, std::span<const Pointer> pointers, Armature& armature) {
  for (const Pointer& pointer : pointers) {
    // There can be several updates in a frame. A press that has already grabbed a bone must not grab another.
    const bool isDragging = std::ranges::find(bones, pointer.id, &Bone::pointerId) != bones.end();
    if (pointer.isNew && !isDragging) GrabBone(pointer, armature);
  }
  for (Bone& bone : bones) {
    DragOrSwingBack(bone, seconds, pointers, armature);
    armature.SetBoneOffset({bone.index, bone.offset, bone.rotation / RadiansPerDegree});
  }
}

// Moves a bone with the pointer that drags it. Without one, the bone swings back to its rest position.
void BoneDragging::DragOrSwingBack(Bone& bone, float seconds, std::span<const Pointer> pointers,
                                   const Armature& armature) {
  const auto pointer = std::ranges::find(pointers, bone.pointerId, &Pointer::id);
  const bool isDragged = pointer != pointers.end();
  if (!isDragged) {
    bone.pointerId.reset();
    return SimulateSpring(bone, seconds);
  }
  // The pointer has no position in the character's coordinates while the character's width is zero, for
  // example in the middle of a flip. The bone then stays where it is.
  if (pointer->position) Drag(bone, *pointer->position, armature);
}

// Starts dragging the frontmost bone at the pointer's position. Skips bones that another pointer is dragging.
void BoneDragging::GrabBone(const Pointer& pointer, const Armature& armature) {
  if (!pointer.position) return;
  for (Bone& bone : bones) {  // from front to back
    if (bone.pointerId) continue;
    const Affine& boneToArmature = armature.BoneToArmature(bone.index);
    const Vec2 bonePosition{boneToArmature.x, boneToArmature.y};
    if (!IsInTouchArea(*pointer.position - bonePosition, bone.settings)) continue;
    bone.pointerId = pointer.id;
    bone.pointerPosition = *pointer.position;
    return;
  }
}

void BoneDragging::Drag(Bone& bone, Vec2 pointerPosition, const Armature& armature) {
  const Vec2 previousPosition = bone.pointerPosition;
  bone.pointerPosition = pointerPosition;
  const Interaction& settings = bone.settings;
  const bool canMove = settings.limitX > ZeroTolerance || settings.limitY > ZeroTolerance;
  const bool canRotate = settings.limitR > ZeroTolerance;
  if (canMove) Move(bone, pointerPosition - previousPosition, armature);
  if (canRotate) Rotate(bone, previousPosition, pointerPosition, armature);
}

// Moves a bone with the pointer, up to the bone's limits.
void BoneDragging::Move(Bone& bone, Vec2 pointerMovement, const Armature& armature) {
  const Interaction& settings = bone.settings;
  // The offset is stored along the axes of the parent bone, but the limits apply along those of the armature.
  // So rotate the offset to the armature's axes, apply the movement and the limits, and rotate it back.
  const Affine& parentToArmature = armature.BoneToArmature(bone.parentIndex);
  const float angle = std::atan2(parentToArmature.b, parentToArmature.a);
  const float sine = std::sin(angle), cosine = std::cos(angle);
  const Vec2 scaledMovement = pointerMovement * (settings.weight * PointerSensitivity);
  const Vec2 offset = RotateVector(bone.offset, sine, cosine);
  const Vec2 newOffset{MoveWithinLimit(offset.x, scaledMovement.x, settings.limitX),
                       MoveWithinLimit(offset.y, scaledMovement.y, settings.limitY)};
  bone.offset = RotateVector(newOffset, -sine, cosine);
}

// Rotates a bone by the angle by which the pointer has moved around it, up to the bone's limit.
void BoneDragging::Rotate(Bone& bone, Vec2 pointerFrom, Vec2 pointerTo, const Armature& armature) {
  const Affine& boneToArmature = armature.BoneToArmature(bone.index);
  const auto angleTo = [&](Vec2 point) {
    return std::atan2(point.y - boneToArmature.y, point.x - boneToArmature.x);
  };
  const float angle = NormalizeAngle(angleTo(pointerTo) - angleTo(pointerFrom));
  const float limit = bone.settings.limitR * RadiansPerDegree;
  bone.rotation = std::clamp(NormalizeAngle(bone.rotation + bone.settings.weight * angle), -limit, limit);
}

// Simulates the damped spring that pulls a released bone back. Uses a fixed time step, so that the movement
// doesn't depend on the frame rate.
void BoneDragging::SimulateSpring(Bone& bone, float seconds) {
  constexpr float MaxFrameSeconds = 1;
  bone.pendingTime += std::min(seconds, MaxFrameSeconds);
  while (bone.pendingTime > SpringStepSeconds) {
    SimulateSpringStep(bone);
    bone.pendingTime -= SpringStepSeconds;
  }

  constexpr float MinEnergy = 1e-4F, MaxEnergy = 1e6F;
  const float energy = bone.SpringEnergy();
  // Stop a bone that has almost come to rest. As long as a bone moves, the character's pose must be computed
  // again in every frame.
  const bool isSwinging = energy > MinEnergy;
  // With some settings, the simulation is unstable: reset the bone before its values overflow.
  const bool isStable = energy < MaxEnergy;
  if (!isSwinging || !isStable) bone.ResetToRestPosition();
}

void BoneDragging::SimulateSpringStep(Bone& bone) {
  const float damping = bone.settings.wobbleFactor, stiffness = bone.settings.wobbleSpeed;
  bone.velocity = bone.velocity * damping - bone.offset * stiffness;
  bone.angularVelocity = bone.angularVelocity * damping - bone.rotation * stiffness;
  bone.offset = bone.offset + bone.velocity;
  bone.rotation += bone.angularVelocity;
}

float BoneDragging::Bone::SpringEnergy() const {
  return std::abs(offset.x) + std::abs(offset.y) + std::abs(rotation) + std::abs(velocity.x) +
         std::abs(velocity.y) + std::abs(angularVelocity);
}

void BoneDragging::Bone::ResetToRestPosition() {
  offset = velocity = {};
  rotation = angularVelocity = 0;
}

}  // namespace Plotvane::Scene2DNodes
