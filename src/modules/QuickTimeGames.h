#pragma once

#include <variant>
#include <vector>

#include "platform/graphics/Graphics.h"
#include "resources/LoadableResource.h"
#include "story/commands/QTE.h"

namespace Plotvane {

// The quick-time games. All that a screen has to show of them is public.

/// Press often enough before the time runs out. It lasts its whole time, however soon the count is reached.
class CountGame {
 public:
  explicit CountGame(const Commands::QTE::Count& command)
      : targetCount(command.count), time(command.time), timeLeft(command.time) {}

  void Update(float seconds, bool pressed);
  bool IsFinished() const { return timeLeft <= 0; }
  bool Succeeded() const { return pressCount >= targetCount; }

  int targetCount;
  int pressCount = 0;
  /// In seconds.
  float time;
  float timeLeft;
};

/// Frames travel to the left over a track. A press while one lies on the mark passes it; a press just before
/// that fails it, and so does none at all. Most frames have to pass.
class RhythmGame {
 public:
  enum class Outcome { Pending, Passed, Failed };
  struct Frame {
    TexturePtr texture;
    /// Where its middle is.
    float x;
    Outcome outcome = Outcome::Pending;
  };

  /// Takes the pictures from the resources that `Request` has asked for.
  RhythmGame(const Commands::QTE::Rythm& command, IResources& resources);

  void Update(float seconds, bool pressed);
  bool IsFinished() const;
  bool Succeeded() const;

  const Commands::QTE::Rythm::Color& ColorOf(const Frame& frame) const;

  // In units of the story's pictures, x from the left end of the track. Frames and mark are squares as high
  // as the track.
  float width, height;
  float markX;
  TexturePtr background, mark;
  std::vector<Frame> frames;

 private:
  Commands::QTE::Rythm command;
  float speed;
};

/// The game that runs, or none.
using QuickTimeGame = std::variant<std::monostate, CountGame, RhythmGame>;

}  // namespace Plotvane
