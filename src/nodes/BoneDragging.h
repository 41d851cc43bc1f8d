#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "skeletons/dragonbones/Armature.h"

namespace Plotvane::Scene2DNodes {

/// Lets the player drag and rotate individual bones of a character. A released bone swings back like a damped
/// spring.
class BoneDragging {
 public:
  /// Settings of a bone that can be dragged. Lengths are in the coordinates of the armature.
  struct Interaction {
    /// A rectangle relative to the bone's position.
    struct Area {
      /// The rectangle's center.
      float x = 0, y = 0;
      float w = 0, h = 0;

      static constexpr auto Fields =
          Members(Field{"x", &Area::x}, Field{"y", &Area::y}, Field{"w", &Area::w}, Field{"h", &Area::h});
    };

    std::string bone;
    /// Maximum offset along each axis, in both directions.
    float limitX = 0, limitY = 0;
    /// Maximum rotation in both directions, in degrees.
    float limitR = 0;
    /// Damping of the spring: the fraction of the velocity that remains after a step.
    float wobbleFactor = 0.91F;
    /// Stiffness of the spring: each step accelerates the bone towards its rest position by this fraction of
    /// its offset.
    float wobbleSpeed = 0.06F;
    /// How strongly the bone follows the pointer.
    float weight = 1;
    /// Radius of a circle around the bone. A press in the circle grabs the bone.
    float interactRadius = 0;
    /// A press in this rectangle also grabs the bone, even if it is outside of the circle.
    std::optional<Area> interactArea;
    /// For story editors only; has no effect in the game.
    bool drawBorder = false;

    static constexpr auto Fields = Members(
        Field{"bone", &Interaction::bone}, Field{"limitX", &Interaction::limitX},
        Field{"limitY", &Interaction::limitY}, Field{"limitR", &Interaction::limitR},
        Field{"wobbleFactor", &Interaction::wobbleFactor}, Field{"wobbleSpeed", &Interaction::wobbleSpeed},
        Field{"weight", &Interaction::weight}, Field{"interactRadius", &Interaction::interactRadius},
        Field{"interactArea", &Interaction::interactArea}, Field{"drawBorder", &Interaction::drawBorder});
  };

  using Armature = Skeletons::Dragonbones::Armature;

  /// Ignores interactions with the root bone and with bones that the armature doesn't have. If a press could
  /// grab several bones, it grabs the one that is listed last.
  BoneDragging(const std::vector<Interaction>& interactions, const Armature& armature);

  /// The mouse while its button is down, or a finger on the screen.
  struct Pointer {
    std::int64_t id = 0;
    /// Whether the pointer went down in this frame.
    bool isNew = false;
    /// The pointer's position in the coordinates of the armature. Has no value while the armature has no
    /// width, for example after a `Flip` transition has hidden it.
    std::optional<Vec2> position;
  };

  bool HasBones() const { return !bones.empty(); }
  /// Moves the bones of the armature. `pointers`: all pointers that are down now. A bone is released when the
  /// pointer that drags it is no longer among them.
  void Update(float seconds, std::span<const Pointer> pointers, Armature& armature);

 private:
  struct Bone {
    Interaction settings;
    int index = 0, parentIndex = 0;
    /// Movement and rotation of the bone relative to its parent, on top of the animation. The rotation is in
    /// radians, counterclockwise.
    Vec2 offset;
    float rotation = 0;
    /// Change of the offset and the rotation per spring step.
    Vec2 velocity;
    float angularVelocity = 0;
    /// Elapsed time that hasn't been simulated yet. Less than a spring step after each update.
    float pendingTime = 0;
    /// The id of the pointer that drags the bone, if any, and the pointer's position in the previous frame.
    std::optional<std::int64_t> pointerId;
    Vec2 pointerPosition;

    /// A simple measure of the spring's energy: the sum of all absolute offsets and velocities.
    float SpringEnergy() const;
    void ResetToRestPosition();
  };

  void GrabBone(const Pointer& pointer, const Armature& armature);
  static void DragOrSwingBack(Bone& bone, float seconds, std::span<const Pointer> pointers,
                              const Armature& armature);
  // Positions and movements of pointers are in the coordinates of the armature.
  static void Drag(Bone& bone, Vec2 pointerPosition, const Armature& armature);
  static void Move(Bone& bone, Vec2 pointerMovement, const Armature& armature);
  static void Rotate(Bone& bone, Vec2 pointerFrom, Vec2 pointerTo, const Armature& armature);
  static void SimulateSpring(Bone& bone, float seconds);
  static void SimulateSpringStep(Bone& bone);

  /// The bones that can be dragged, from front to back. If a press could grab several bones, it grabs the
  /// first one.
  std::vector<Bone> bones;
};

}  // namespace Plotvane::Scene2DNodes
