#pragma once

#include <string>

#include "story/Command.h"
#include "story/Easing.h"

/// Transitions from a snapshot of the previous state's scene to the scene of the new state.
namespace Plotvane::Commands::SceneTransition {

struct TransitionCommand : Command {
  /// Duration, in seconds.
  float time = 0;
  Easing easing = Easing::Linear;

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"time", &TransitionCommand::time}, Field{"easing", &TransitionCommand::easing});
};

/// Fades to a color, and from there to the new scene.
struct Fade : TransitionCommand {
  float r = 0, g = 0, b = 0;

  using Base = TransitionCommand;
  static constexpr auto Fields = Members(Field{"r", &Fade::r}, Field{"g", &Fade::g}, Field{"b", &Fade::b});
};

struct Blend : TransitionCommand {};

struct Mask : TransitionCommand {
  std::string maskTexture;
  float soft = 0;

  using Base = TransitionCommand;
  static constexpr auto Fields =
      Members(Field{"maskTexture", &Mask::maskTexture}, Field{"soft", &Mask::soft});
};

struct PageCurl : TransitionCommand {};
struct WaterDrop : TransitionCommand {};
struct Zoom : TransitionCommand {};

struct Shader : TransitionCommand {
  std::string name;

  using Base = TransitionCommand;
  static constexpr auto Fields = Members(Field{"name", &Shader::name});
};

}  // namespace Plotvane::Commands::SceneTransition
