#include "ui/game/QuickTimeUI.h"

#include <algorithm>
#include <numbers>

#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane {
namespace {

constexpr float FlashSeconds = 0.3f, FlashOpacity = 0.55f;

/// Lights up at once and goes out softly.
void Flash(Ui::Element& light) {
  light.transform.opacity = FlashOpacity;
}

void GoOut(Ui::Element& light) {
  light.transform.opacity = 0;
  light.onFrame = [&light](float seconds) {
    light.transform.opacity = std::max(0.0f, light.transform.opacity - FlashOpacity * seconds / FlashSeconds);
  };
}

/// Puts a square element of the track's height with its middle at `x`, in the game's units.
void PlaceOnTrack(Ui::Element& element, const Ui::Element& track, const RhythmGame& game, float x) {
  const float scale = track.Area().width / game.width;
  element.SetWidth(Ui::Length::Units(game.height * scale));
  element.SetHeight(Ui::Length::Units(game.height * scale));
  element.transform.offset.x = (x - game.height / 2) * scale;
}

}  // namespace

/// A ring of strokes that go out one by one, as the time does.
class QuickTimeUI::Clock : public Ui::Element {
 public:
  /// 1 = all of the time.
  float left = 1;

  void Paint(Ui::ElementPainter& painter) const override {
    constexpr int Strokes = 40;
    constexpr float Length = 17, Width = 7, Inset = 9;
    const float radius = Area().width / 2;
    for (int i = 0; i < Strokes; ++i) {
      const float turn = -2 * std::numbers::pi_v<float> * (static_cast<float>(i) + 0.5f) / Strokes;
      const auto state = painter.ScopedTransform(Affine::Placement(Area().Center(), turn, {1, 1}), 1);
      // The last one to go fades.
      const float lit = std::clamp(left * Strokes - static_cast<float>(Strokes - 1 - i), 0.0f, 1.0f);
      Color color = background.border;
      color.a *= 0.16f + 0.84f * lit;
      painter.DrawBox({-Width / 2, radius - Inset - Length, Width, Length}, color, Width / 2);
    }
  }
};

QuickTimeUI::QuickTimeUI(Ui::Element& root, std::string& missing) : root(root) {
  const std::string notFound = Ui::Binder(root)
                                   .Bind("countGame", countGame)
                                   .Bind("countHint", countHint)
                                   .Bind("dial", dial)
                                   .Bind("countFlash", countFlash)
                                   .Bind("counts", counts)
                                   .Bind("count", count)
                                   .Bind("targetCount", targetCount)
                                   .Bind("reached", reached)
                                   .Bind("rhythmGame", rhythmGame)
                                   .Bind("track", track)
                                   .Bind("mark", mark)
                                   .Bind("markFlash", markFlash)
                                   .Bind("frames", frames)
                                   .Bind("passedCount", passedCount)
                                   .Missing();
  missing += notFound;
  if (!notFound.empty()) return;
  auto strokes = std::make_shared<Clock>();
  strokes->SetWidth(Ui::Length::Fill());
  strokes->SetHeight(Ui::Length::Fill());
  strokes->background.border = dial->background.border;
  clock = strokes.get();
  dial->Add(std::move(strokes));
  GoOut(*countFlash);
  GoOut(*markFlash);
  root.SetActive(false);
}

void QuickTimeUI::Show(const QuickTimeGame& game, float overlap) {
  const auto* counting = std::get_if<CountGame>(&game);
  const auto* rhythm = std::get_if<RhythmGame>(&game);
  const bool begins = !root.IsActive() && (counting || rhythm);
  root.SetActive(counting || rhythm);
  root.transform.offset.y = -overlap;
  countGame->SetActive(counting);
  rhythmGame->SetActive(rhythm);
  if (begins) {
    shownPresses = 0;
    shownOutcomes = 0;
    // Its pictures take their sizes from the track.
    if (Ui::Canvas* canvas = root.GetCanvas()) canvas->LayOutNow();
  }
  if (counting) ShowCount(*counting);
  if (rhythm) ShowRhythm(*rhythm);
}

void QuickTimeUI::ShowCount(const CountGame& game) {
  if (std::exchange(shownPresses, game.pressCount) != game.pressCount) Flash(*countFlash);
  count->SetText(std::to_string(game.pressCount));
  targetCount->SetText("/ " + std::to_string(game.targetCount));
  countHint->SetActive(!game.Succeeded());
  counts->SetActive(!game.Succeeded());
  reached->SetActive(game.Succeeded());
  clock->left = std::clamp(game.timeLeft / game.time, 0.0f, 1.0f);
}

void QuickTimeUI::ShowRhythm(const RhythmGame& game) {
  track->SetTexture(game.background);
  track->SetHeight(Ui::Length::Units(track->Area().width * game.height / game.width));
  mark->SetTexture(game.mark);
  PlaceOnTrack(*mark, *track, game, game.markX);
  PlaceOnTrack(*markFlash, *track, game, game.markX);
  while (frames->Children().size() < game.frames.size()) frames->Add(std::make_shared<Ui::ImageView>());
  while (frames->Children().size() > game.frames.size()) frames->Children().back()->Remove();
  std::size_t outcomes = 0, passed = 0;
  for (std::size_t i = 0; i < game.frames.size(); ++i) {
    const RhythmGame::Frame& frame = game.frames[i];
    auto& picture = static_cast<Ui::ImageView&>(*frames->Children()[i]);
    const auto& color = game.ColorOf(frame);
    picture.SetTexture(frame.texture);
    picture.color = {color.r, color.g, color.b, color.a};
    // At the ends of the track a frame comes and goes softly.
    const float inside = std::min(frame.x, game.width - frame.x) / game.height;
    picture.transform.opacity = std::clamp(4 * inside - 1, 0.0f, 1.0f);
    PlaceOnTrack(picture, *track, game, frame.x);
    if (frame.outcome == RhythmGame::Outcome::Passed) ++passed;
    if (frame.outcome != RhythmGame::Outcome::Pending && ++outcomes > shownOutcomes) {
      markFlash->background.fill = picture.color;
      Flash(*markFlash);
    }
  }
  shownOutcomes = outcomes;
  markFlash->background.radius = markFlash->Area().height / 2;
  passedCount->SetText(std::to_string(passed) + " / " + std::to_string(game.frames.size()));
}

}  // namespace Plotvane
