// The animations of the jackpot: the lever, the lights, a win and a loss.

#include <cmath>
#include <numbers>

#include "ui/minigames/AnimationSequence.h"
#include "ui/minigames/Jackpot.h"

namespace Plotvane {
namespace {

constexpr float Pi = std::numbers::pi_v<float>;
constexpr float GlowDegreesPerSecond = 13.3f, CounterGlowDegreesPerSecond = -17.1f;
/// Brightness of the background and the sound button during the win animation.
constexpr float DimmedBrightness = 0.7f;
constexpr float UnlitLampOpacity = 0.12f;

/// Multiplies red, green and blue, but not alpha.
Color ApplyBrightness(const Color& color, float brightness) {
  return color * Color{brightness, brightness, brightness, 1};
}

void Rotate(Ui::Element& element, float degrees) {
  element.transform.degrees = std::remainder(element.transform.degrees + degrees, 360.0f);
}

/// Scales the height of an element while its lower edge stays in place.
void ScaleHeight(Ui::Element& element, float scale) {
  element.transform.scale.y = scale;
  element.transform.offset.y = (scale - 1) / 2 * element.Bounds().height;
}

/// Returns the scale of an element that pulses: it grows by 10 % and shrinks again once per pulse. `pulses`:
/// the number of pulses since the start, such as 2.5 in the middle of the third one.
float PulseScale(float pulses) {
  return 1 + 0.1f * std::abs(std::sin(Pi * pulses));
}

/// Tilts an upright lever towards the player. Seen from the front, its height is scaled by the cosine of the
/// angle. Beyond 90 degrees, the scale is negative and the lever points down.
void TiltLever(Ui::Element& lever, float radians) {
  lever.transform.scale.y = std::cos(radians);
}

}  // namespace

// Pulls the lever of the slot machine down, and lets it return after a short pause.
void Jackpot::PullLever() {
  constexpr float MaxAngle = 0.8f * Pi;
  constexpr float PullSeconds = 0.33f, ReturnStart = 0.45f, ReturnSeconds = 0.7f;
  leverTimeline.Reset();
  leverTimeline.AddLerp(/*id=*/"", /*startSeconds=*/0, PullSeconds, Easing::QuadIn,
                        [this](float progress) { TiltLever(*lever, MaxAngle * progress); });
  leverTimeline.AddLerp(/*id=*/"", ReturnStart, ReturnSeconds, Easing::BackOut,
                        [this](float progress) { TiltLever(*lever, MaxAngle * (1 - progress)); });
}

void Jackpot::PulseControls() {
  const float textScale = 0.9f + 0.1f * std::sin(1.5f * time);
  availableText->transform.scale = {textScale, textScale};
  const float knobScale = 1 + 0.2f * std::abs(std::sin(5 * time));
  for (Ui::Element* knob : knobs) knob->transform.scale = {knobScale, knobScale};
}

void Jackpot::RotateGlows(float seconds) {
  if (!glows[0]->IsActive()) return;
  // Glows 0 and 1 are behind the machine, 2 and 3 behind the chest. The two glows of a pair rotate in
  // opposite directions.
  Rotate(*glows[0], GlowDegreesPerSecond * seconds);
  Rotate(*glows[1], CounterGlowDegreesPerSecond * seconds);
  glows[2]->transform.degrees = glows[0]->transform.degrees;
  glows[3]->transform.degrees = glows[1]->transform.degrees;
}

void Jackpot::BlinkLamps() {
  const bool isFirstLit = std::fmod(time * LampTogglesPerSecond(), 2.0f) < 1;
  lamps[0]->transform.opacity = isFirstLit ? 1 : UnlitLampOpacity;
  lamps[1]->transform.opacity = isFirstLit ? UnlitLampOpacity : 1;
}

float Jackpot::LampTogglesPerSecond() const {
  if (phase == Phase::Idle) return 1.2f;
  if (phase != Phase::ShowingResult) return 5;
  const bool isWon = currentResult.points > 0;
  return isWon ? 9 : 0.6f;
}

// Dims the background and shows the glows. The other elements appear during the win animation.
void Jackpot::ShowWinScene() {
  SetBackgroundBrightness(DimmedBrightness);
  for (Ui::ImageView* glow : glows) glow->SetActive(true);
  coins->SetActive(true);
}

// Hides everything that the win animation has shown, and restores the background and the prize.
void Jackpot::HideWinScene() {
  SetBackgroundBrightness(1);
  for (Ui::ImageView* glow : glows) glow->SetActive(false);
  coins->Stop();
  coins->SetActive(false);
  stars->SetActive(false);
  chestClosed->SetActive(false);
  chestOpened->SetActive(false);
  winPoints->SetActive(false);
  prize->SetActive(true);
}

void Jackpot::SetBackgroundBrightness(float brightness) {
  constexpr Color White{1, 1, 1, 1};
  background->color = ApplyBrightness(White, brightness);
  muteIcon->color = ApplyBrightness(muteIconColor, brightness);
  unmuteIcon->color = muteIcon->color;
}

// Shows the animation for a win: a chest opens, and a counter rises to the points that the player has won.
void Jackpot::PlayWinAnimation() {
  AnimationSequence sequence(timeline);
  AddGlowAnimation(sequence);
  AddClosedChestAnimation(sequence);
  AddOpenChestAnimation(sequence);
  AddPointCounterAnimation(sequence);
  sequence.AppendCallback([this] {
    sounds.PlaySFX("win003");
    stars->SetActive(true);
    stars->Start();
  });
}

// The glows behind the machine and the chest fade in.
void Jackpot::AddGlowAnimation(AnimationSequence& sequence) {
  sequence.AppendCallback([this] {
    sounds.PlaySFX("charge001");
    ShowWinScene();
  });
  sequence.AppendAnimation(3, Easing::BackOut, [this](float progress) {
    const Color factor{progress, progress, progress, progress};
    for (std::size_t i = 0; i < glows.size(); ++i) glows[i]->color = glowColors[i] * factor;
  });
}

// The closed chest appears, pulses, and is then squashed to half its height.
void Jackpot::AddClosedChestAnimation(AnimationSequence& sequence) {
  sequence.AppendCallback([this] {
    sounds.PlaySFX("win001");
    prize->SetActive(false);
    chestClosed->SetActive(true);
  });
  sequence.AppendAnimation(2, Easing::ElasticOut,
                           [this](float progress) { ScaleHeight(*chestClosed, progress); });

  // The chest pulses while the coins are shown.
  sequence.AppendCallback([this] { coins->Start(); });
  sequence.AppendDelayedCallback(1, [this] { sounds.PlaySFX("coins001"); });
  constexpr float PulseCount = 16;
  sequence.AppendAnimation(4, Easing::Linear, [this](float progress) {
    ScaleHeight(*chestClosed, PulseScale(PulseCount * progress));
  });

  // The chest is squashed before it opens.
  sequence.AppendAnimation(1, Easing::BackIn,
                           [this](float progress) { ScaleHeight(*chestClosed, 1 - 0.5f * progress); });
}

// An open chest replaces the closed one and grows to its full height.
void Jackpot::AddOpenChestAnimation(AnimationSequence& sequence) {
  sequence.AppendCallback([this] {
    sounds.PlaySFX("chest001");
    chestClosed->SetActive(false);
    chestOpened->SetActive(true);
    winPoints->SetText("0 pts");
    winPoints->SetActive(true);
  });
  sequence.AppendAnimation(1, Easing::BackOut,
                           [this](float progress) { ScaleHeight(*chestOpened, 0.5f + 0.5f * progress); });
}

// Counts up from 0 to the number of points that the player has won.
void Jackpot::AddPointCounterAnimation(AnimationSequence& sequence) {
  sequence.AppendCallback([this] { sounds.PlaySFX("coins001"); });
  sequence.AppendAnimation(1.3f, Easing::Linear, [this](float progress) {
    const float points = static_cast<float>(currentResult.points) * progress;
    winPoints->SetText(std::to_string(std::lrint(points)) + " pts");
    // The text grows and shrinks again each time the number increases.
    winPoints->transform.scale.y = PulseScale(points);
  });

  // The final number is stretched to 1.5 times its height, and then returns to its normal height.
  sequence.AppendAnimation(1, Easing::ExpoIn,
                           [this](float progress) { winPoints->transform.scale.y = 1 + 0.5f * progress; });
  sequence.AppendCallback([this] { sounds.PlaySFX("click002"); });
  sequence.AppendAnimation(1, Easing::ExpoOut,
                           [this](float progress) { winPoints->transform.scale.y = 1.5f - 0.5f * progress; });
}

void Jackpot::PlayLossAnimation() {
  AnimationSequence sequence(timeline);
  sequence.AppendCallback([this] { loseText->SetActive(true); });
  // The text turns about its vertical axis until it faces the player.
  sequence.AppendAnimation(3, Easing::BackOut, [this](float progress) {
    loseText->transform.scale.x = std::cos(Pi / 2 * (1 - progress));
  });
}

}  // namespace Plotvane
