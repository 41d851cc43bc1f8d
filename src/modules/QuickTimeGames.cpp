#include "modules/QuickTimeGames.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Distance between the centers of two picture frames, in frame widths. Closer frames would make it unclear
/// which of them a press is for.
constexpr float FrameSpacing = 2.5f;
/// Time in which a picture frame crosses the track if the story doesn't set a speed.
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
  // The picture frames move to the left, and the player has to press when one is on the mark. The first frame
  // starts just beyond the right end of the track.
  float x = width + PictureFrameWidth() / 2;
  for (const std::string& path : command.frames) {
    frames.push_back({resources.Get<Texture>({path}), x});
    x += FrameSpacing * PictureFrameWidth();
  }
}

void RhythmGame::Update(float seconds, bool isPressed) {
  // Handle the press before the picture frames move: the player reacted to the positions on the screen.
  if (isPressed) HandlePress();
  for (PictureFrame& frame : frames) {
    frame.x -= speed * seconds;
    if (frame.outcome == Outcome::Pending && IsPastMark(frame)) frame.outcome = Outcome::Failed;
  }
}

// A press decides whether the next pending picture frame passes or fails. Example for frames with a width of
// 100: a frame passes if its center is at most 50 before the mark, and fails at a distance of 50 to 150. If
// it is farther away, the press has no effect.
void RhythmGame::HandlePress() {
  const auto next = std::ranges::find(frames, Outcome::Pending, &PictureFrame::outcome);
  if (next == frames.end()) return;
  // The distance is negative if the frame's center is already beyond the mark. The frame still covers the
  // mark then: otherwise, `Update` would have set its outcome to `Failed`.
  const float distanceToMark = next->x - markX;
  const bool isOnMark = distanceToMark <= PictureFrameWidth() / 2;
  const bool isCloseToMark = distanceToMark <= PictureFrameWidth() * 3 / 2;
  if (isOnMark) {
    next->outcome = Outcome::Passed;
  } else if (isCloseToMark) {
    next->outcome = Outcome::Failed;
  }
}

bool RhythmGame::IsPastMark(const PictureFrame& frame) const {
  return frame.x < markX - PictureFrameWidth() / 2;
}

bool RhythmGame::IsFinished() const {
  return frames.empty() || frames.back().x < -PictureFrameWidth() / 2;
}

bool RhythmGame::Succeeded() const {
  if (frames.empty()) return true;
  const auto passed = std::ranges::count(frames, Outcome::Passed, &PictureFrame::outcome);
  const auto failed = std::ranges::count(frames, Outcome::Failed, &PictureFrame::outcome);
  return passed > failed;
}

const RhythmGame::RhythmCommand::Color& RhythmGame::ColorOf(const PictureFrame& frame) const {
  switch (frame.outcome) {
    case Outcome::Passed:
      return command.framePassColor;
    case Outcome::Failed:
      return command.frameFailColor;
    case Outcome::Pending:
      break;
  }
  return command.frameColor;
}

}  // namespace Plotvane
