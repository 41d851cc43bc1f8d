#include "ui/minigames/Reel.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/ElementPainter.h"
#include "ui/minigames/AnimationSequence.h"

namespace Plotvane {
namespace {

// As fractions of the reel's width.
constexpr float SymbolSpacing = 0.8f, SymbolWidth = 0.7f;
/// Maximum distance of the middle symbol from the reel's center, as a fraction of the symbol spacing.
constexpr float MaxMiddleSymbolDistance = 0.3f;
/// How much the middle symbol grows while it pulses.
constexpr float PulseGrowth = 0.1f;

/// The smallest movement per frame for which motion blur is drawn, as a fraction of the symbol spacing.
constexpr float MinBlurredMovement = 0.05f;
/// Motion blur consists of several translucent copies along the movement.
constexpr int BlurCopies = 6;
constexpr float BlurCopyOpacity = 0.3f;

/// Returns the fractional part of a rotation: 2.25 turns look like 0.25 turns.
float Fraction(float turns) {
  return std::clamp(turns - std::floor(turns), 0.0f, 1.0f);
}

/// Returns the same rotation in the range from -0.5 to 0.5: 0.9 turns look like -0.1 turns.
float NearestToZero(float turns) {
  return Fraction(turns + 0.5f) - 0.5f;
}

}  // namespace

void Reel::Spin(float turnsPerSecond) {
  targetSymbol = NoSymbol;
  speed = turnsPerSecond;
}

// Turns the reel of the slot machine to a symbol and stops it there. The symbol then pulses once.
void Reel::RollTo(int symbolIndex, std::function<void()> onSymbolPulse) {
  constexpr float RollSeconds = 1, GrowSeconds = 0.2f, ShrinkSeconds = 0.4f;
  speed = 0;
  targetSymbol = symbolIndex;
  // The animation starts at the first symbol, makes a full turn and continues to the target.
  const float targetPosition = static_cast<float>(symbolIndex) / static_cast<float>(symbols.size());
  const float turns = 1 + targetPosition;

  AnimationSequence sequence(timeline);
  sequence.AddAnimation(RollSeconds, Easing::ElasticOut,
                        [this, turns](float progress) { position = Fraction(turns * progress); });
  sequence.AddAnimation(GrowSeconds, Easing::QuadIn,
                        [this](float progress) { middleSymbolScale = 1 + PulseGrowth * progress; });
  sequence.AddCallback(std::move(onSymbolPulse));
  sequence.AddAnimation(ShrinkSeconds, Easing::QuadOut,
                        [this](float progress) { middleSymbolScale = 1 + PulseGrowth * (1 - progress); });
}

void Reel::Reset() {
  timeline.Reset();
  position = speed = frameMovement = 0;
  targetSymbol = NoSymbol;
  middleSymbolScale = 1;
}

void Reel::Tick(float seconds) {
  const float previousPosition = position;
  timeline.Tick(seconds);
  position = Fraction(position + speed * seconds);
  frameMovement = position - previousPosition;
  // If the position has changed from 0.95 to 0.05, the reel has moved by 0.1 turns, not by -0.9 turns.
  frameMovement -= std::round(frameMovement);
}

// Draws the symbols of the reel, with motion blur if it moves fast.
void Reel::Paint(Ui::ElementPainter& painter) const {
  painter.PushClip(Area());
  const float symbolsPerFrame = std::abs(frameMovement * static_cast<float>(symbols.size()));
  if (symbolsPerFrame > MinBlurredMovement) {
    for (int copy = 0; copy < BlurCopies; ++copy) {
      const float offsetInTurns = frameMovement * static_cast<float>(copy) / BlurCopies;
      DrawSymbols(painter, offsetInTurns, BlurCopyOpacity);
    }
  } else {
    DrawSymbols(painter, 0, 1);
  }
  painter.PopClip();
}

// Draws all symbols at the current position of the reel, shifted by `offsetInTurns`.
void Reel::DrawSymbols(Ui::ElementPainter& painter, float offsetInTurns, float opacity) const {
  const auto symbolCount = static_cast<float>(symbols.size());
  const float symbolSpacing = SymbolSpacing * Area().width;
  for (std::size_t i = 0; i < symbols.size(); ++i) {
    const float symbolPosition = static_cast<float>(i) / symbolCount;
    const float turnsFromMiddle = NearestToZero(symbolPosition - position + offsetInTurns);
    const float y = turnsFromMiddle * symbolCount * symbolSpacing;
    DrawSymbol(painter, symbols[i], y, opacity);
  }
}

// Draws a symbol unless it is outside of the reel's area. `y`: its height above the middle of the reel, in
// canvas units.
void Reel::DrawSymbol(Ui::ElementPainter& painter, const TexturePtr& symbol, float y, float opacity) const {
  const float reelWidth = Area().width, symbolSpacing = SymbolSpacing * reelWidth;
  // Symbols are roughly square and narrower than the reel, so none is taller than the reel is wide.
  const float maxSymbolHeight = reelWidth;
  const bool isVisible = std::abs(y) <= (Area().height + maxSymbolHeight) / 2;
  if (!isVisible) return;

  const bool isInMiddle = std::abs(y) < MaxMiddleSymbolDistance * symbolSpacing;
  const float width = SymbolWidth * reelWidth * (isInMiddle ? middleSymbolScale : 1);
  const float height = width * static_cast<float>(symbol->Height()) / static_cast<float>(symbol->Width());
  const Vec2 center = Area().Center() + Vec2{0, y};
  const Rect area{center.x - width / 2, center.y - height / 2, width, height};
  const Rect wholeTexture{0, 0, 1, 1};
  painter.DrawTexture(symbol, area, wholeTexture, /*radius=*/0, {1, 1, 1, opacity});
}

}  // namespace Plotvane
