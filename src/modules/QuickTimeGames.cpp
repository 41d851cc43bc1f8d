#include "modules/QuickTimeGames.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Distance between the centers of two pictures, in picture widths. Closer pictures would make it unclear
/// which of them a press is for.
constexpr float PictureSpacing = 2.5f;
/// Time in which a picture crosses the track if the story doesn't set a speed.
constexpr float DefaultCrossingSeconds = 3;
constexpr float DefaultTrackWidth = 600, DefaultTrackHeight = 100;

float PositiveOr(float value, float fallback) {
  return value > 0 ? value : fallback;
}

}  // namespace

void CountGame::Update(float seconds, bool isPressed) {
  if (isPressed) ++pressCount;
  timeLeft -= seconds;
}

RhythmGame::RhythmGame(const RhythmCommand& newCommand, IResources& resources)
    : width(PositiveOr(newCommand.width, DefaultTrackWidth)),
      height(PositiveOr(newCommand.height, DefaultTrackHeight)),
      markX(std::clamp(newCommand.markX, 0.f, width)),
      background(resources.Get<Texture>({newCommand.bkgImg})),
      mark(resources.Get<Texture>({newCommand.markImg})),
      command(newCommand),
      speed(PositiveOr(command.speed, width / DefaultCrossingSeconds)) {
  // The pictures move to the left, and the player has to press when one is on the mark. The first picture
  // starts just beyond the right end of the track.
  float x = width + PictureWidth() / 2;
  for (const std::string& path : command.frames) {
    pictures.push_back({resources.Get<Texture>({path}), x});
    x += PictureSpacing * PictureWidth();
  }
}

void RhythmGame::Update(float seconds, bool isPressed) {
  // Handle the press before the pictures move: the player reacted to the positions on the screen.
  if (isPressed) HandlePress();
  for (Picture& picture : pictures) {
    picture.x -= speed * seconds;
    if (picture.outcome == Outcome::Pending && IsPastMark(picture)) picture.outcome = Outcome::Missed;
  }
}

// A press applies to the next pending picture. It is a hit if the center of the picture is at most half a
// picture width away from the center of the mark, and a miss at up to one and a half widths. Farther away,
// the press has no effect.
void RhythmGame::HandlePress() {
  const auto next = std::ranges::find(pictures, Outcome::Pending, &Picture::outcome);
  if (next == pictures.end()) return;
  // Negative if the picture has already passed the center of the mark. Never below minus half a picture
  // width, because `Update` counts such pictures as missed.
  const float distanceToMark = next->x - markX;
  const bool isHit = distanceToMark <= PictureWidth() / 2;
  const bool isMiss = !isHit && distanceToMark <= PictureWidth() * 3 / 2;
  if (isHit) next->outcome = Outcome::Hit;
  if (isMiss) next->outcome = Outcome::Missed;
}

bool RhythmGame::IsPastMark(const Picture& picture) const {
  return picture.x < markX - PictureWidth() / 2;
}

bool RhythmGame::IsFinished() const {
  return pictures.empty() || pictures.back().x < -PictureWidth() / 2;
}

bool RhythmGame::Succeeded() const {
  if (pictures.empty()) return true;
  const auto hits = std::ranges::count(pictures, Outcome::Hit, &Picture::outcome);
  const auto misses = std::ranges::count(pictures, Outcome::Missed, &Picture::outcome);
  return hits > misses;
}

const RhythmGame::RhythmCommand::Color& RhythmGame::ColorOf(const Picture& picture) const {
  switch (picture.outcome) {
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
