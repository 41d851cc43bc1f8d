/*
 * Describes changes to a scene as plain data: which objects appear, move, change color or
 * disappear, and what the camera does. `AddObject` introduces an `objectID`, and later commands
 * refer to the object by it, so their order in the story matters. Commands with common members
 * share a base such as `MoveObject` or `MoveCamera`. Each `Fields` hides the one of the parent and
 * lists just the struct's own members, so the full list is found by following `Base` upwards.
 */
#pragma once

#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "story/Command.h"
#include "story/Easing.h"

/// Commands for the scene's objects and its camera. `objectID` and `targetID` are ids that `AddObject` has
/// assigned. Every `time` is in seconds.
namespace Plotvane::Commands::Scene2D {

// `ExpressionEvaluator::Compare` is false for an empty condition, but here an empty condition
// means that the object is added. Whoever runs the command has to test for the empty string before
// evaluating.
struct AddObject : Command {
  std::string objectID;
  /// Id of a node description in the scene layout.
  std::string descriptionID;
  /// The object is only added if this condition is true or empty.
  std::string condition;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &AddObject::objectID}, Field{"descriptionID", &AddObject::descriptionID},
              Field{"condition", &AddObject::condition});
};

struct RemoveObject : Command {
  std::string objectID;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"objectID", &RemoveObject::objectID});
};

// Common part of the two object moves, which differ in how they give the destination:
// `MoveObjectXY` by coordinates, `MoveObjectID` by another object.
struct MoveObject : Command {
  std::string objectID;
  float time = 0;
  Easing easing = Easing::Linear;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &MoveObject::objectID}, Field{"time", &MoveObject::time},
              Field{"easing", &MoveObject::easing});
};

struct MoveObjectXY : MoveObject {
  // `scale` is a plain float, so a command that leaves it out can't be told from one that sets it
  // to 1. `MoveObjectID` has no scale at all.
  float x = 0, y = 0, scale = 1;

  using Base = MoveObject;
  static constexpr auto Fields = Members(Field{"x", &MoveObjectXY::x}, Field{"y", &MoveObjectXY::y},
                                         Field{"scale", &MoveObjectXY::scale});
};

/// Moves an object to another object, or to an anchor of that object.
struct MoveObjectID : MoveObject {
  std::string targetID;
  std::string anchor;

  using Base = MoveObject;
  static constexpr auto Fields =
      Members(Field{"targetID", &MoveObjectID::targetID}, Field{"anchor", &MoveObjectID::anchor});
};

// Has `objectID` and `time` like `MoveObject`, but doesn't derive from it: there is no easing, and
// code that handles `MoveObject` doesn't cover this command.
struct FollowObject : Command {
  std::string objectID;
  std::string targetID;
  std::string anchor;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &FollowObject::objectID}, Field{"targetID", &FollowObject::targetID},
              Field{"anchor", &FollowObject::anchor}, Field{"time", &FollowObject::time});
};

struct AnimateObject : Command {
  std::string objectID;
  std::string animation;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &AnimateObject::objectID}, Field{"animation", &AnimateObject::animation},
              Field{"time", &AnimateObject::time});
};

struct SetObjectVars : Command {
  std::string objectID;
  // The map holds one value per name and is iterated in the order of the names, not in the order
  // in which a file lists them.
  std::map<std::string, std::string> variables;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &SetObjectVars::objectID}, Field{"variables", &SetObjectVars::variables});
};

struct SetObjectColor : Command {
  std::string objectID;
  // These floats have no state for "not set". A command that gives only `r` = 0.5 still carries 1
  // for `g`, `b` and `saturation`, so it can't express that the other components keep their
  // current values.
  float r = 1, g = 1, b = 1, saturation = 1;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &SetObjectColor::objectID}, Field{"r", &SetObjectColor::r},
              Field{"g", &SetObjectColor::g}, Field{"b", &SetObjectColor::b},
              Field{"saturation", &SetObjectColor::saturation}, Field{"time", &SetObjectColor::time});
};

struct FlipObject : Command {
  std::string objectID;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"objectID", &FlipObject::objectID});
};

struct PushObjectFront : Command {
  std::string objectID;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"objectID", &PushObjectFront::objectID});
};

/// Shows or hides an object with an effect.
struct ObjectTransition : Command, LegacyCommand {
  /// FadeIn and FadeOut occur only in old files.
  enum class Type {
    // Keep the order in step with `NamesOf` below, which gives the names by position.
    FadeIn,
    FadeOut,
    Fade,
    Blur,
    Flip,
    PopBottom,
    PopLeft,
    PopRight,
    WipeBottom,
    WipeLeft,
    WipeRight,
  };

  std::string objectID;
  float time = 0;
  Type type = Type::Fade;
  /// Whether the object disappears.
  bool outTransition = false;

  // Translates the two old types into `Fade` plus a direction: FadeOut becomes `Fade` with
  // `outTransition` = true, and FadeIn becomes `Fade` with `outTransition` unchanged. The
  // direction must be set first, because the second line overwrites the type from which it is
  // derived. A second call changes nothing, since the type is `Fade` by then.
  void LegacyFix() override {
    if (type == Type::FadeOut) outTransition = true;
    if (type == Type::FadeIn || type == Type::FadeOut) type = Type::Fade;
  }

  using Base = Command;
  // `Base` names `Command` alone, so following it doesn't lead to the second parent,
  // `LegacyCommand`.
  static constexpr auto Fields = Members(
      Field{"objectID", &ObjectTransition::objectID}, Field{"time", &ObjectTransition::time},
      Field{"type", &ObjectTransition::type}, Field{"outTransition", &ObjectTransition::outTransition});
};

// The parameter's type selects the overload; its value isn't used. The position of a name equals
// the enumerator's value: `Fade` has the value 2, and "Fade" is at index 2. An enumerator added in
// the middle needs its name at the same place, or all later names shift by one without a compiler
// error.
constexpr auto NamesOf(ObjectTransition::Type) {
  return std::to_array<std::string_view>({"FadeIn", "FadeOut", "Fade", "Blur", "Flip", "PopBottom", "PopLeft",
                                          "PopRight", "WipeBottom", "WipeLeft", "WipeRight"});
}

/// Makes an object react to taps: the story jumps to `nextID`.
struct SetObjectClickable : Command {
  std::string objectID;
  std::optional<std::string> nextID;

  // This target is taken on a tap, not when the command runs. `IsBranch` is therefore false for
  // this command, although it has a jump target.
  JumpTargets GetJumpTargets() const override { return {nextID}; }

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"objectID", &SetObjectClickable::objectID}, Field{"nextID", &SetObjectClickable::nextID});
};

struct MoveCamera : Command {
  float time = 0;
  Easing easing = Easing::Linear;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"time", &MoveCamera::time}, Field{"easing", &MoveCamera::easing});
};

struct MoveCameraXY : MoveCamera {
  float x = 0, y = 0, scale = 1;

  using Base = MoveCamera;
  static constexpr auto Fields = Members(Field{"x", &MoveCameraXY::x}, Field{"y", &MoveCameraXY::y},
                                         Field{"scale", &MoveCameraXY::scale});
};

struct MoveCameraID : MoveCamera {
  std::string targetID;
  std::string anchor;

  using Base = MoveCamera;
  static constexpr auto Fields =
      Members(Field{"targetID", &MoveCameraID::targetID}, Field{"anchor", &MoveCameraID::anchor});
};

// Adds a zoom to `MoveCameraID` and also derives from it, so a `dynamic_cast` to `MoveCameraID`
// matches both. Test for this type first, or `scale` is ignored. Its fields come from three
// levels: `scale` here, `targetID` and `anchor` in `MoveCameraID`, `time` and `easing` in
// `MoveCamera`.
struct MoveCameraIDS : MoveCameraID {
  float scale = 1;

  using Base = MoveCameraID;
  static constexpr auto Fields = Members(Field{"scale", &MoveCameraIDS::scale});
};

struct CameraFollow : Command {
  std::string targetID;
  std::string anchor;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"targetID", &CameraFollow::targetID}, Field{"anchor", &CameraFollow::anchor},
              Field{"time", &CameraFollow::time});
};

struct ShakeCamera : Command {
  std::vector<std::string> layers;
  float amountX = 0, amountY = 0;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"layers", &ShakeCamera::layers}, Field{"amountX", &ShakeCamera::amountX},
              Field{"amountY", &ShakeCamera::amountY}, Field{"time", &ShakeCamera::time});
};

struct CameraColor : Command {
  std::vector<std::string> layers;
  // As in `SetObjectColor`, a component that is left out is 1 and doesn't mean "unchanged".
  float r = 1, g = 1, b = 1, saturation = 1;
  float time = 0;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"layers", &CameraColor::layers}, Field{"r", &CameraColor::r}, Field{"g", &CameraColor::g},
              Field{"b", &CameraColor::b}, Field{"saturation", &CameraColor::saturation},
              Field{"time", &CameraColor::time});
};

/// Shows a particle effect on a layer.
struct Particles : Command {
  std::string path;
  std::string atlasPath;
  std::string emitter;
  std::string layer;
  float x = 0, y = 0, scale = 1;
  /// Counterclockwise rotation, in degrees. (Scene layouts use radians.)
  float rotation = 0;

  using Base = Command;
  // `rotation` passes through here in degrees: a quarter turn is 90, where a scene layout has
  // about 1.571. Convert when comparing or copying angles between the two.
  static constexpr auto Fields = Members(
      Field{"path", &Particles::path}, Field{"atlasPath", &Particles::atlasPath},
      Field{"emitter", &Particles::emitter}, Field{"layer", &Particles::layer}, Field{"x", &Particles::x},
      Field{"y", &Particles::y}, Field{"scale", &Particles::scale}, Field{"rotation", &Particles::rotation});
};

struct Video : Command {
  std::string path;
  std::string layer;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"path", &Video::path}, Field{"layer", &Video::layer});
};

}  // namespace Plotvane::Commands::Scene2D
