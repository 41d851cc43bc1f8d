#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "skeletons/dragonbones/Armature.h"

namespace Plotvane::Scene2DNodes {

/// Lets the player push and twist bones of a character. Each springs back, wobbling, when it is let go.
class BoneTouch {
 public:
  /// A bone that can be touched. Lengths are those of the armature.
  struct Interaction {
    /// Around the bone's place.
    struct Area {
      /// Of the middle.
      float x = 0, y = 0;
      float w = 0, h = 0;

      static constexpr auto Fields() {
        return Members(Field{"x", &Area::x}, Field{"y", &Area::y}, Field{"w", &Area::w},
                       Field{"h", &Area::h});
      }
    };

    std::string bone;
    /// How far it can be pushed and, in degrees, turned to either side.
    float limitX = 0, limitY = 0, limitR = 0;
    /// At each step of the spring, the share of its speed that stays and the pull back.
    float wobbleFactor = 0.91F, wobbleSpeed = 0.06F;
    /// How strongly it follows the pointer.
    float weight = 1;
    /// Where it can be taken: within a circle, a rectangle or both.
    float interactRadius = 0;
    std::optional<Area> interactArea;
    /// For those who edit the story.
    bool drawBorder = false;

    static constexpr auto Fields() {
      return Members(
          Field{"bone", &Interaction::bone}, Field{"limitX", &Interaction::limitX},
          Field{"limitY", &Interaction::limitY}, Field{"limitR", &Interaction::limitR},
          Field{"wobbleFactor", &Interaction::wobbleFactor}, Field{"wobbleSpeed", &Interaction::wobbleSpeed},
          Field{"weight", &Interaction::weight}, Field{"interactRadius", &Interaction::interactRadius},
          Field{"interactArea", &Interaction::interactArea}, Field{"drawBorder", &Interaction::drawBorder});
    }
  };

  using Armature = Skeletons::Dragonbones::Armature;

  /// Bones that the armature lacks, and its root, can't be touched. Later ones lie above earlier ones.
  BoneTouch(const std::vector<Interaction>& interactions, const Armature& armature);

  /// The mouse while its button is down, or a finger on the screen.
  struct Pointer {
    std::int64_t id = 0;
    /// It went down in this frame, and takes the topmost free bone there.
    bool isPressed = false;
    /// In the armature; none when that can't be told.
    std::optional<Vec2> place;
  };

  bool IsEmpty() const { return bones.empty(); }
  void Update(float seconds, std::span<const Pointer> pointers, Armature& armature);

 private:
  struct Bone {
    Interaction settings;
    int bone = 0, parent = 0;
    /// As the parent sees them; the turn in radians, counter-clockwise.
    Vec2 offset;
    float turn = 0;
    /// What the spring adds to them at each step.
    Vec2 speed;
    float turnSpeed = 0;
    /// Time that the spring has not used yet.
    float pendingTime = 0;
    /// The pointer that holds it, and where that was last.
    std::optional<std::int64_t> holder;
    Vec2 held;
  };

  void Take(const Pointer& pointer, const Armature& armature);
  static void Drag(Bone& bone, Vec2 to, const Armature& armature);
  static void Swing(Bone& bone, float seconds);

  /// The topmost first.
  std::vector<Bone> bones;
};

}  // namespace Plotvane::Scene2DNodes
