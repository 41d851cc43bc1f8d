#pragma once

#include <variant>
#include <vector>

#include "platform/graphics/Graphics.h"
#include "resources/LoadableResource.h"
#include "story/commands/QTE.h"

namespace Plotvane {

// The rules of the quick-time games. The UI reads the state of a game from its public members.

/// The player has to press a certain number of times before the time runs out. The game always runs for the
/// full time, even if the number is reached earlier.
class CountGame {
 public:
  explicit CountGame(const Commands::QTE::Count& command)
      : targetCount(command.count), time(command.time), timeLeft(command.time) {}

  void Update(float seconds, bool isPressed);
  bool IsFinished() const { return timeLeft <= 0; }
  bool Succeeded() const { return pressCount >= targetCount; }

  int targetCount;
  int pressCount = 0;
  /// Duration of the game, in seconds.
  float time;
  /// In seconds.
  float timeLeft;
};

/// Pictures move to the left along a track and cross a mark. The player has to press whenever the center of a
/// picture is on the mark. A picture is missed if the press comes slightly too early or not at all. To win,
/// the player needs more hits than misses.
class RhythmGame {
 public:
  /// Story files misspell the name of this command.
  using RhythmCommand = Commands::QTE::Rythm;
  enum class Outcome { Pending, Hit, Missed };
  struct Picture {
    TexturePtr texture;
    /// Horizontal position of the center.
    float x;
    Outcome outcome = Outcome::Pending;
  };

  /// `resources` must contain the textures that the command names.
  RhythmGame(const RhythmCommand& command, IResources& resources);

  void Update(float seconds, bool isPressed);
  bool IsFinished() const;
  bool Succeeded() const;

  const RhythmCommand::Color& ColorOf(const Picture& picture) const;

  // Sizes and positions are in the units of the story's images. X positions count from the left end of the
  // track. The pictures and the mark are squares as high as the track.
  float width, height;
  /// Center of the mark.
  float markX;
  TexturePtr background, mark;
  std::vector<Picture> pictures;

 private:
  /// Pictures are squares as high as the track.
  float PictureWidth() const { return height; }
  void HandlePress();
  bool IsPastMark(const Picture& picture) const;

  RhythmCommand command;
  /// Distance that each picture moves per second.
  float speed;
};

/// The current game, or `std::monostate` if there is none.
using QuickTimeGame = std::variant<std::monostate, CountGame, RhythmGame>;

}  // namespace Plotvane
