// What moves and shines when the lever is pulled, when the player wins and when not.

#include <cmath>
#include <numbers>

#include "ui/minigames/Jackpot.h"

namespace Plotvane {
namespace {

// Animates the slot machine by changing the scale, angle, opacity and color of its elements. The
// lever has its own timeline, so clearing `timeline` for a win or a loss doesn't cut off its
// return. The glows and lamps need no timeline: their state follows from the elapsed seconds, the
// phase and `time`. The glows turn only while they are active, which the first step of a win
// brings about.
constexpr float Pi = std::numbers::pi_v<float>;
/// In degrees per second.
constexpr float GlowTurn = 13.3f, CounterTurn = -17.1f;
constexpr float Shade = 0.7f;
constexpr float DarkLamp = 0.12f;

// Alpha keeps the factor 1, so a shaded element gets darker but not more transparent.
Color Shaded(const Color& color, float shade) {
  return color * Color{shade, shade, shade, 1};
}

// `std::remainder` keeps the angle between -180 and 180, so it can't grow and lose precision: 175
// + 10 becomes -175.
void Turn(Ui::Element& element, float degrees) {
  element.transform.degrees = std::remainder(element.transform.degrees + degrees, 360.0f);
}

/// Makes it higher or lower while it stands on its ground.
void Stretch(Ui::Element& element, float scale) {
  element.transform.scale.y = scale;
  // Shifts by half of the change in height: at scale 0.5, a height of 100 gives an offset of -25.
  element.transform.offset.y = (scale - 1) / 2 * element.Area().height;
}

}  // namespace

void Jackpot::PullLever() {
  // It points at the player half-way, where it is seen shortened to nothing.
  leverTimeline.Reset();
  // The scale reaches 0 at k = 0.625 and ends near -0.81, which shows the lever flipped downwards.
  leverTimeline.AddLerp("", 0, 0.33f, Easing::QuadIn,
                        [this](float k) { lever->transform.scale.y = std::cos(0.8f * Pi * k); });
  leverTimeline.AddLerp("", 0.45f, 0.7f, Easing::BackOut,
                        [this](float k) { lever->transform.scale.y = std::cos(0.8f * Pi * (1 - k)); });
}

void Jackpot::Rotate(float seconds) {
  // The first glow stands for all four, since they are shown and hidden together.
  if (!glows[0]->IsActive()) return;
  Turn(*glows[0], GlowTurn * seconds);
  Turn(*glows[1], CounterTurn * seconds);
  glows[2]->transform.degrees = glows[0]->transform.degrees;
  glows[3]->transform.degrees = glows[1]->transform.degrees;
}

void Jackpot::BlinkLamps() {
  // A win must be tested before the plain `ShowingResult` below, which would match it too.
  const bool isWon = phase == Phase::ShowingResult && play.points > 0;
  const float changes = phase == Phase::Idle            ? 1.2f
                        : isWon                         ? 9.0f
                        : phase == Phase::ShowingResult ? 0.6f
                                                        : 5.0f;
  // Each set is lit for one of every two changes. At 1.2 changes per second, 0.5 s gives 0.6
  // (first set) and 1 s gives 1.2 (second set).
  const bool isFirst = std::fmod(time * changes, 2.0f) < 1;
  lamps[0]->transform.opacity = isFirst ? 1 : DarkLamp;
  lamps[1]->transform.opacity = isFirst ? DarkLamp : 1;
}

// Either way, chests, points and stars end up hidden and the coins stopped, as the later steps of
// a win reveal them one by one.
void Jackpot::SetWinGameObjectsVisible(bool visible) {
  const float shade = visible ? Shade : 1;
  background->color = Shaded({}, shade);
  // Starts from the stored color, so that repeated calls don't darken the icons further.
  muteIcon->color = unmuteIcon->color = Shaded(buttonColor, shade);
  for (Ui::ImageView* glow : glows) glow->SetActive(visible);
  chestClosed->SetActive(false);
  chestOpened->SetActive(false);
  winPoints->SetActive(false);
  coins->SetActive(visible);
  coins->Stop();
  stars->SetActive(false);
}

void Jackpot::WinFX() {
  timeline.Reset();
  // `now` and `then` read the end of the timeline when they are called, so the order of the calls
  // below is the order of the show.
  const auto now = [this](std::function<void()> step) {
    timeline.AddEvent("", timeline.GetEndSeconds(), [step = std::move(step)](float) { step(); });
  };
  const auto then = [this](float seconds, Easing easing, CommandTimeline::LerpCallback step) {
    timeline.AddLerp("", timeline.GetEndSeconds(), seconds, easing, std::move(step));
  };

  now([this] {
    sounds.PlaySFX("charge001");
    SetWinGameObjectsVisible(true);
  });
  then(3, Easing::BackOut, [this](float k) {
    // Scales the stored colors, because the current ones already contain the factor of the
    // previous frame.
    for (std::size_t i = 0; i < glows.size(); ++i) glows[i]->color = glowColors[i] * Color{k, k, k, k};
  });
  now([this] {
    sounds.PlaySFX("win001");
    chestClosed->SetActive(true);
  });
  then(2, Easing::ElasticOut, [this](float k) { Stretch(*chestClosed, k); });
  now([this] { coins->Start(); });
  timeline.AddEvent("", timeline.GetEndSeconds() + 1, [this](float) { sounds.PlaySFX("coins001"); });
  then(4, Easing::Linear,
       [this](float k) { Stretch(*chestClosed, 1 + 0.1f * std::abs(std::sin(16 * Pi * k))); });
  // Ends at half height, where the open chest starts, so the swap shows no jump.
  then(1, Easing::BackIn, [this](float k) { Stretch(*chestClosed, 1 - 0.5f * k); });
  now([this] {
    sounds.PlaySFX("chest001");
    chestClosed->SetActive(false);
    chestOpened->SetActive(true);
    winPoints->SetText("0 pts");
    winPoints->SetActive(true);
  });
  then(1, Easing::BackOut, [this](float k) { Stretch(*chestOpened, 0.5f + 0.5f * k); });
  now([this] { sounds.PlaySFX("coins001"); });
  then(1.3f, Easing::Linear, [this](float k) {
    const float counted = static_cast<float>(play.points) * k;
    winPoints->SetText(std::to_string(std::lrint(counted)) + " pts");
    // Swells between whole numbers: 2.5 points give 1.1, 3 points give 1. The count therefore ends
    // at the normal height, from which the next step stretches it.
    winPoints->transform.scale.y = 1 + 0.1f * std::abs(std::sin(Pi * counted));
  });
  then(1, Easing::ExpoIn, [this](float k) { winPoints->transform.scale.y = 1 + 0.5f * k; });
  now([this] { sounds.PlaySFX("click002"); });
  then(1, Easing::ExpoOut, [this](float k) { winPoints->transform.scale.y = 1.5f - 0.5f * k; });
  now([this] {
    sounds.PlaySFX("win003");
    stars->SetActive(true);
    stars->Start();
  });
}

void Jackpot::LostFX() {
  timeline.Reset();
  // At k = 0 the text has no width, so it can be activated at the very start without flashing up.
  timeline.AddEvent("", 0, [this](float) { loseText->SetActive(true); });
  // It turns in about its upright axis.
  timeline.AddLerp("", 0, 3, Easing::BackOut,
                   [this](float k) { loseText->transform.scale.x = std::cos(Pi / 2 * (1 - k)); });
}

}  // namespace Plotvane
