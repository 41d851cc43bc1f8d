#include "ui/game/QuickTimeUI.h"

#include <algorithm>

#include "platform/ui/Canvas.h"

namespace Plotvane {
namespace {

/// Puts a square picture of the track's height with its middle at `x`, in the game's units.
void PlaceOnTrack(Ui::Picture& picture, const Ui::Element& track, const RhythmGame& game, float x) {
  const float scale = track.Area().width / game.width;
  picture.SetWidth(Ui::Length::Units(game.height * scale));
  picture.SetHeight(Ui::Length::Units(game.height * scale));
  picture.motion.offset.x = (x - game.height / 2) * scale;
}

}  // namespace

QuickTimeUI::QuickTimeUI(Ui::Element& root, std::string& missing) : root(root) {
  missing += Ui::Binder(root)
                 .Bind("countGame", countGame)
                 .Bind("count", count)
                 .Bind("timeLeft", timeLeft)
                 .Bind("rhythmGame", rhythmGame)
                 .Bind("track", track)
                 .Bind("mark", mark)
                 .Bind("frames", frames)
                 .Missing();
  root.SetActive(false);
}

void QuickTimeUI::Show(const QuickTimeGame& game) {
  const auto* counting = std::get_if<CountGame>(&game);
  const auto* rhythm = std::get_if<RhythmGame>(&game);
  const bool begins = !root.IsActive() && (counting || rhythm);
  root.SetActive(counting || rhythm);
  countGame->SetActive(counting);
  rhythmGame->SetActive(rhythm);
  // Its pictures take their sizes from the track.
  if (Ui::Canvas* canvas = root.GetCanvas(); canvas && begins) canvas->LayOutNow();
  if (counting) ShowCount(*counting);
  if (rhythm) ShowRhythm(*rhythm);
}

void QuickTimeUI::ShowCount(const CountGame& game) {
  if (game.pressCount != shownPresses) count->motion.scale = {1.25f, 1.25f};
  shownPresses = game.pressCount;
  count->motion.scale = count->motion.scale + (Vec2{1, 1} - count->motion.scale) * 0.3f;
  count->SetText(game.Succeeded() ? "✓" : std::to_string(game.targetCount - game.pressCount));
  timeLeft->SetWidth(Ui::Length::Share(std::clamp(game.timeLeft / game.time, 0.0f, 1.0f)));
}

void QuickTimeUI::ShowRhythm(const RhythmGame& game) {
  track->SetTexture(game.background);
  track->SetHeight(Ui::Length::Units(track->Area().width * game.height / game.width));
  mark->SetTexture(game.mark);
  PlaceOnTrack(*mark, *track, game, game.markX);
  while (frames->Children().size() < game.frames.size()) frames->Add(std::make_shared<Ui::Picture>());
  while (frames->Children().size() > game.frames.size()) frames->Children().back()->Remove();
  for (std::size_t i = 0; i < game.frames.size(); ++i) {
    const RhythmGame::Frame& frame = game.frames[i];
    auto& picture = static_cast<Ui::Picture&>(*frames->Children()[i]);
    const auto& color = game.ColorOf(frame);
    picture.SetTexture(frame.picture);
    picture.color = {color.r, color.g, color.b, color.a};
    // Beyond the ends of the track a frame comes and goes softly.
    const float inside = std::min(frame.x, game.width - frame.x) / game.height;
    picture.motion.opacity = std::clamp(inside + 0.5f, 0.0f, 1.0f);
    PlaceOnTrack(picture, *track, game, frame.x);
  }
}

}  // namespace Plotvane
