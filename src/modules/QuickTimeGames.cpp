#include "modules/QuickTimeGames.h"

#include <algorithm>

namespace Plotvane {
namespace {

/// Distance from frame to frame, in frames: close enough to keep a beat, far enough for a press to mean one.
constexpr float Spacing = 2.5f;
/// How long an unhurried frame takes over the track, in seconds.
constexpr float UsualCrossing = 3;

float PositiveOr(float value, float otherwise) {
  return value > 0 ? value : otherwise;
}

}  // namespace

void CountGame::Update(float seconds, bool pressed) {
  if (pressed) ++pressCount;
  timeLeft -= seconds;
}

RhythmGame::RhythmGame(const Commands::QTE::Rythm& newCommand, IResources& resources)
    : width(PositiveOr(newCommand.width, 600)),
      height(PositiveOr(newCommand.height, 100)),
      markX(std::clamp(newCommand.markX, 0.f, width)),
      background(resources.Get<Texture>({newCommand.bkgImg})),
      mark(resources.Get<Texture>({newCommand.markImg})),
      command(newCommand),
      speed(PositiveOr(command.speed, width / UsualCrossing)) {
  float x = width + height / 2;
  for (const std::string& path : command.frames) {
    frames.push_back({resources.Get<Texture>({path}), x});
    x += Spacing * height;
  }
}

void RhythmGame::Update(float seconds, bool pressed) {
  // The player pressed at what the last picture showed.
  const auto next = std::ranges::find(frames, Outcome::Pending, &Frame::outcome);
  if (pressed && next != frames.end()) {
    const float distance = next->x - markX;
    if (distance <= height / 2) {
      next->outcome = Outcome::Passed;
    } else if (distance <= height * 3 / 2) {
      next->outcome = Outcome::Failed;
    }
  }
  for (Frame& frame : frames) {
    frame.x -= speed * seconds;
    if (frame.outcome == Outcome::Pending && frame.x < markX - height / 2) frame.outcome = Outcome::Failed;
  }
}

bool RhythmGame::IsFinished() const {
  return frames.empty() || frames.back().x < -height / 2;
}

bool RhythmGame::Succeeded() const {
  // A game without frames can't be lost.
  return frames.empty() || std::ranges::count(frames, Outcome::Passed, &Frame::outcome) >
                               std::ranges::count(frames, Outcome::Failed, &Frame::outcome);
}

const Commands::QTE::Rythm::Color& RhythmGame::ColorOf(const Frame& frame) const {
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
