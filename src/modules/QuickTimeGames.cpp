#include "modules/QuickTimeGames.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Distance between the centers of two notes, in note widths. If they were closer, it would be unclear which
/// of them a press is for.
constexpr float NoteSpacing = 2.5f;
/// Time in which a note crosses the track if the story doesn't set a speed.
constexpr float DefaultCrossingSeconds = 3;
constexpr float DefaultTrackWidth = 600, DefaultTrackHeight = 100;

float PositiveOr(float value, float fallback) {
  return value > 0 ? value : fallback;
}

}  // namespace

void CountGame::Update(float seconds, bool wasJustPressed) {
  if (wasJustPressed) ++pressCount;
  timeLeft -= seconds;
}

// Creates a rhythm game from a story command. Some of its fields have other names than here: `frames` are the
// images of the notes, and `markX` and `markImg` are the position and the image of the hit zone.
RhythmGame::RhythmGame(const RhythmCommand& newCommand, IResources& resources)
    : trackWidth(PositiveOr(newCommand.width, DefaultTrackWidth)),
      trackHeight(PositiveOr(newCommand.height, DefaultTrackHeight)),
      hitZoneX(std::clamp(newCommand.markX, 0.f, trackWidth)),
      trackTexture(resources.Get<Texture>({newCommand.bkgImg})),
      hitZoneTexture(resources.Get<Texture>({newCommand.markImg})),
      command(newCommand),
      speed(PositiveOr(command.speed, trackWidth / DefaultCrossingSeconds)) {
  // The first note starts just beyond the right end of the track. All notes move to the left.
  float x = trackWidth + NoteSize() / 2;
  for (const std::string& path : command.frames) {
    notes.push_back({resources.Get<Texture>({path}), x});
    x += NoteSpacing * NoteSize();
  }
}

void RhythmGame::Update(float seconds, bool wasJustPressed) {
  // Handle the press before the notes move: the player reacted to the positions on the screen.
  if (wasJustPressed) HandlePress();
  for (Note& note : notes) {
    note.x -= speed * seconds;
    if (note.outcome == Outcome::Pending && HasPassedHitZone(note)) note.outcome = Outcome::Missed;
  }
}

// A press applies to the next pending note. If the center of the note is inside the hit zone, the note is
// hit. If the center is in front of the zone, but at most one note width away from it, the note is missed. If
// it is farther away, the press has no effect.
void RhythmGame::HandlePress() {
  const auto next = std::ranges::find(notes, Outcome::Pending, &Note::outcome);
  if (next == notes.end()) return;
  // Pending notes are in front of the zone or inside it: `Update` marks the others as missed.
  const float distanceToZoneCenter = next->x - hitZoneX;
  const bool isInsideZone = distanceToZoneCenter <= NoteSize() / 2;
  const bool isSlightlyEarly = !isInsideZone && distanceToZoneCenter <= NoteSize() * 3 / 2;
  if (isInsideZone) next->outcome = Outcome::Hit;
  if (isSlightlyEarly) next->outcome = Outcome::Missed;
}

bool RhythmGame::HasPassedHitZone(const Note& note) const {
  return note.x < hitZoneX - NoteSize() / 2;
}

bool RhythmGame::IsFinished() const {
  return notes.empty() || notes.back().x < -NoteSize() / 2;
}

bool RhythmGame::Succeeded() const {
  if (notes.empty()) return true;
  const auto hits = std::ranges::count(notes, Outcome::Hit, &Note::outcome);
  const auto misses = std::ranges::count(notes, Outcome::Missed, &Note::outcome);
  return hits > misses;
}

const RhythmGame::RhythmCommand::Color& RhythmGame::GetNoteColor(const Note& note) const {
  switch (note.outcome) {
    case Outcome::Hit:
      return command.framePassColor;
    case Outcome::Missed:
      return command.frameFailColor;
    case Outcome::Pending:
      break;
  }
  return command.frameColor;
}

}  // namespace Plotvane
