#include "ui/game/QuickTimeUI.h"

#include <algorithm>
#include <numbers>

#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane {
namespace {

constexpr float FlashSeconds = 0.3f;
constexpr float FlashOpacity = 0.55f;

void Flash(Ui::Element& element) {
  element.transform.opacity = FlashOpacity;
}

/// Makes the element invisible, and lets it fade out after each `Flash`.
void PrepareFlash(Ui::Element& element) {
  element.transform.opacity = 0;
  element.onFrame = [&element](float seconds) {
    const float change = FlashOpacity * seconds / FlashSeconds;
    element.transform.opacity = std::max(0.0f, element.transform.opacity - change);
  };
}

/// Sets the size of a note or of the hit zone, and centers the element at `x`. Converts the game's units to
/// canvas units.
void PlaceOnTrack(Ui::Element& element, const Ui::Element& track, const RhythmGame& game, float x) {
  const float scale = track.Bounds().width / game.trackWidth;
  element.SetWidth(Ui::Length::Units(game.NoteSize() * scale));
  element.SetHeight(Ui::Length::Units(game.NoteSize() * scale));
  element.transform.offset.x = (x - game.NoteSize() / 2) * scale;
}

/// Returns the opacity of a note that moves along the track: it fades in and out near the ends. `x`: the
/// position of the note, in the game's units.
float NoteOpacity(const RhythmGame& game, float x) {
  // Distances from the nearer end of the track, in note widths.
  constexpr float TransparentDistance = 0.25f, OpaqueDistance = 0.5f;
  const float distance = std::min(x, game.trackWidth - x) / game.NoteSize();
  const float opacity = (distance - TransparentDistance) / (OpaqueDistance - TransparentDistance);
  return std::clamp(opacity, 0.0f, 1.0f);
}

Color ToColor(const Commands::QTE::Rythm::Color& color) {
  return {color.r, color.g, color.b, color.a};
}

}  // namespace

/// A ring of segments that are dimmed one by one as time passes.
class QuickTimeUI::CountdownRing : public Ui::Element {
 public:
  /// The remaining fraction of the time, from 1 to 0.
  float remaining = 1;

  /// Draws the ring. The segments for the elapsed time are dimmed.
  void Paint(Ui::ElementPainter& painter) const override {
    constexpr int SegmentCount = 40;
    constexpr float SegmentLength = 17, SegmentWidth = 7;
    constexpr float Inset = 9;
    constexpr float DimmedOpacity = 0.16f;
    const float radius = Bounds().width / 2;
    const float litSegments = remaining * SegmentCount;
    for (int i = 0; i < SegmentCount; ++i) {
      const float angle = -2 * std::numbers::pi_v<float> * (static_cast<float>(i) + 0.5f) / SegmentCount;
      const auto segmentTransform = painter.ScopedTransform(
          Affine::FromPositionRotationScale(Bounds().Center(), angle, {1, 1}), /*opacity=*/1);
      // The segments are dimmed in order. The brightness is 1 while a segment is lit, 0 once it is dimmed,
      // and in between while it is fading.
      const auto laterSegments = static_cast<float>(SegmentCount - 1 - i);
      const float brightness = std::clamp(litSegments - laterSegments, 0.0f, 1.0f);
      Color color = background.border;
      color.a *= DimmedOpacity + (1 - DimmedOpacity) * brightness;
      painter.FillBox({-SegmentWidth / 2, radius - Inset - SegmentLength, SegmentWidth, SegmentLength}, color,
                      SegmentWidth / 2);
    }
  }
};

// Finds the elements for the two kinds of quick-time events in the layout.
QuickTimeUI::QuickTimeUI(Ui::Element& root, std::string& layoutErrors) : root(root) {
  Ui::Binder binder(root);
  BindCountGame(binder);
  BindRhythmGame(binder);
  layoutErrors += binder.Errors();
  if (!layoutErrors.empty()) return;  // The caller then discards this object.
  AddCountdownRing();
  PrepareFlash(*countFlash);
  PrepareFlash(*hitZoneFlash);
  root.SetActive(false);
}

// Finds the elements of the game in which the player has to tap a number of times before the time is up.
void QuickTimeUI::BindCountGame(Ui::Binder& binder) {
  binder.Bind("countGame", countGameView)
      .Bind("countHint", countHint)
      .Bind("dial", dial)
      .Bind("countFlash", countFlash)
      .Bind("counts", countPanel)
      .Bind("count", countText)
      .Bind("targetCount", targetCountText)
      .Bind("reached", reachedIcon);
}

// Finds the elements of the game in which the player has to tap whenever a note is inside the hit zone. The
// layout uses the name "mark" for the hit zone, and "frames" for the notes.
void QuickTimeUI::BindRhythmGame(Ui::Binder& binder) {
  binder.Bind("rhythmGame", rhythmGameView)
      .Bind("track", track)
      .Bind("mark", hitZone)
      .Bind("markFlash", hitZoneFlash)
      .Bind("frames", noteList)
      .Bind("passedCount", hitCountText);
}

// Adds the countdown ring, which shows the remaining time, to the dial.
void QuickTimeUI::AddCountdownRing() {
  auto ring = std::make_shared<CountdownRing>();
  ring->SetWidth(Ui::Length::Fill());
  ring->SetHeight(Ui::Length::Fill());
  ring->background.border = dial->background.border;
  countdownRing = ring.get();
  dial->Add(std::move(ring));
}

// Shows the current state of the running quick-time event, or hides everything if none is running.
void QuickTimeUI::Show(const QuickTimeGame& game, float downwardOffset) {
  const bool isRunning = !std::holds_alternative<std::monostate>(game);
  const bool isNewGame = isRunning && !root.IsActive();
  root.SetActive(isRunning);
  root.transform.offset.y = -downwardOffset;
  countGameView->SetActive(std::holds_alternative<CountGame>(game));
  rhythmGameView->SetActive(std::holds_alternative<RhythmGame>(game));
  if (isNewGame) PrepareNewQuickTimeGame();
  if (const auto* state = std::get_if<CountGame>(&game)) ShowCountGame(*state);
  if (const auto* state = std::get_if<RhythmGame>(&game)) ShowRhythmGame(*state);
}

void QuickTimeUI::PrepareNewQuickTimeGame() {
  shownPressCount = 0;
  shownOutcomeCount = 0;
  // Update the layout now, because `ShowRhythmGame` needs the width of the track.
  if (Ui::Canvas* canvas = root.GetCanvas()) canvas->LayOutNow();
}

// Shows the state of the game in which the player has to tap a number of times before the time is up.
void QuickTimeUI::ShowCountGame(const CountGame& game) {
  if (game.pressCount != shownPressCount) Flash(*countFlash);
  shownPressCount = game.pressCount;
  countText->SetText(std::to_string(game.pressCount));
  targetCountText->SetText("/ " + std::to_string(game.targetCount));
  countHint->SetActive(!game.Succeeded());
  countPanel->SetActive(!game.Succeeded());
  reachedIcon->SetActive(game.Succeeded());
  countdownRing->remaining = std::clamp(game.timeLeft / game.time, 0.0f, 1.0f);
}

void QuickTimeUI::ShowRhythmGame(const RhythmGame& game) {
  ShowTrackAndHitZone(game);
  ShowNotes(game);
  FlashOnHitOrMiss(game);
  const auto hits = std::ranges::count(game.notes, RhythmGame::Outcome::Hit, &RhythmGame::Note::outcome);
  hitCountText->SetText(std::to_string(hits) + " / " + std::to_string(game.notes.size()));
}

// Shows the track, and the zone in which the player has to hit the notes.
void QuickTimeUI::ShowTrackAndHitZone(const RhythmGame& game) {
  track->SetTexture(game.trackTexture);
  track->SetHeight(Ui::Length::Units(track->Bounds().width * game.trackHeight / game.trackWidth));
  hitZone->SetTexture(game.hitZoneTexture);
  PlaceOnTrack(*hitZone, *track, game, game.hitZoneX);
  PlaceOnTrack(*hitZoneFlash, *track, game, game.hitZoneX);
  hitZoneFlash->background.radius = hitZoneFlash->Bounds().height / 2;
}

// Shows the notes of the rhythm game. They move along the track, and the player has to tap or press a key
// when one is inside the hit zone.
void QuickTimeUI::ShowNotes(const RhythmGame& game) {
  const auto& views = noteList->Children();
  while (views.size() < game.notes.size()) noteList->Add(std::make_shared<Ui::ImageView>());
  while (views.size() > game.notes.size()) views.back()->Remove();
  for (std::size_t i = 0; i < game.notes.size(); ++i) {
    const RhythmGame::Note& note = game.notes[i];
    auto& view = static_cast<Ui::ImageView&>(*views[i]);
    view.SetTexture(note.texture);
    view.color = ToColor(game.GetNoteColor(note));
    PlaceOnTrack(view, *track, game, note.x);
    view.transform.opacity = NoteOpacity(game, note.x);
  }
}

// Flashes the hit zone if the player has hit or missed a note since the last call.
void QuickTimeUI::FlashOnHitOrMiss(const RhythmGame& game) {
  // Notes are hit or missed in order, so all notes before the first pending one have an outcome.
  const auto firstPending =
      std::ranges::find(game.notes, RhythmGame::Outcome::Pending, &RhythmGame::Note::outcome);
  const auto outcomeCount = static_cast<std::size_t>(firstPending - game.notes.begin());
  if (outcomeCount > shownOutcomeCount) {
    hitZoneFlash->background.fill = ToColor(game.GetNoteColor(game.notes[outcomeCount - 1]));
    Flash(*hitZoneFlash);
  }
  shownOutcomeCount = outcomeCount;
}

}  // namespace Plotvane
