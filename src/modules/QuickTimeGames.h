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

  void Update(float seconds, bool wasJustPressed);
  bool IsFinished() const { return timeLeft <= 0; }
  bool Succeeded() const { return pressCount >= targetCount; }

  int targetCount;
  int pressCount = 0;
  /// Duration of the game, in seconds.
  float time;
  /// Remaining time, in seconds.
  float timeLeft;
};

/// Notes move to the left along a track and cross the hit zone. The player has to press whenever the center
/// of a note is inside the zone. A note is missed if the press comes slightly too early or not at all. To
/// win, the player needs more hits than misses.
class RhythmGame {
 public:
  /// Story files misspell the name of this command. They call the notes frames, and the hit zone a mark.
  using RhythmCommand = Commands::QTE::Rythm;
  enum class Outcome { Pending, Hit, Missed };
  /// An image that moves along the track.
  struct Note {
    TexturePtr texture;
    /// Horizontal position of the note's center, relative to the left end of the track.
    float x;
    Outcome outcome = Outcome::Pending;
  };

  /// `resources` must contain the textures that the command names.
  RhythmGame(const RhythmCommand& command, IResources& resources);

  void Update(float seconds, bool wasJustPressed);
  bool IsFinished() const;
  bool Succeeded() const;

  /// Returns the color for the note's outcome.
  const RhythmCommand::Color& GetNoteColor(const Note& note) const;
  /// Returns the width and height of each note, and of the hit zone: they are squares as high as the track.
  float NoteSize() const { return trackHeight; }

  // Sizes and positions are in the units of the story's images. X positions are relative to the left end of
  // the track.
  float trackWidth, trackHeight;
  /// Horizontal position of the hit zone's center.
  float hitZoneX;
  TexturePtr trackTexture, hitZoneTexture;
  std::vector<Note> notes;

 private:
  void HandlePress();
  bool HasPassedHitZone(const Note& note) const;

  RhythmCommand command;
  /// Distance that each note moves per second.
  float speed;
};

/// The current quick-time game, or `std::monostate` if there is none.
using QuickTimeGame = std::variant<std::monostate, CountGame, RhythmGame>;

}  // namespace Plotvane
