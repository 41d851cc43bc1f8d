#pragma once

#include <optional>
#include <string>
#include <vector>

#include "story/Command.h"

/// Quick-time events. The story jumps to `nextID` if the player wins, otherwise to `failID`.
namespace Plotvane::Commands::QTE {

/// The player must press the button `count` times before the time runs out.
struct Count : InteractiveCommand {
  int count = 0;
  /// Time limit, in seconds.
  float time = 0;
  std::optional<std::string> nextID;
  std::optional<std::string> failID;

  JumpTargets GetJumpTargets() const override { return {nextID, failID}; }

  using Base = InteractiveCommand;
  static constexpr auto Fields = Members(Field{"count", &Count::count}, Field{"time", &Count::time},
                                         Field{"nextID", &Count::nextID}, Field{"failID", &Count::failID});
};

/// A rhythm game: the player must press the button while a moving frame is at the mark. The name is
/// misspelled because story files use this spelling.
struct Rythm : InteractiveCommand {
  struct Color {
    float r = 1, g = 1, b = 1, a = 1;

    static constexpr auto Fields =
        Members(Field{"r", &Color::r}, Field{"g", &Color::g}, Field{"b", &Color::b}, Field{"a", &Color::a});
  };

  float speed = 0;
  float width = 0, height = 0;
  std::string bkgImg;
  float markX = 0;
  std::string markImg;
  std::vector<std::string> frames;
  Color frameColor, framePassColor, frameFailColor;
  std::optional<std::string> nextID;
  std::optional<std::string> failID;

  JumpTargets GetJumpTargets() const override { return {nextID, failID}; }

  using Base = InteractiveCommand;
  static constexpr auto Fields = Members(
      Field{"speed", &Rythm::speed}, Field{"width", &Rythm::width}, Field{"height", &Rythm::height},
      Field{"bkgImg", &Rythm::bkgImg}, Field{"markX", &Rythm::markX}, Field{"markImg", &Rythm::markImg},
      Field{"frames", &Rythm::frames}, Field{"frameColor", &Rythm::frameColor},
      Field{"framePassColor", &Rythm::framePassColor}, Field{"frameFailColor", &Rythm::frameFailColor},
      Field{"nextID", &Rythm::nextID}, Field{"failID", &Rythm::failID});
};

}  // namespace Plotvane::Commands::QTE
