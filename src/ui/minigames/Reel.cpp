#include "ui/minigames/Reel.h"

#include <algorithm>
#include <cmath>

#include "platform/ui/ElementPainter.h"
#include "ui/minigames/AnimationSequence.h"

namespace Plotvane {
namespace {

// Distance between the symbols, and width of a symbol, as fractions of the reel's width.
constexpr float SymbolSpacingFraction = 0.8f, SymbolWidthFraction = 0.7f;
/// A symbol is in the middle if its distance from the reel's center is below this fraction of the symbol
/// spacing.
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
float WrapToHalfTurn(float turns) {
  return Fraction(turns + 0.5f) - 0.5f;
}

}  // namespace

void Reel::Spin(float turnsPerSecond) {
  targetSymbol = NoSymbol;
  speed = turnsPerSecond;
}

// Turns the reel of the slot machine to a symbol and stops it there. The symbol then pulses once.
void Reel::RollTo(int symbolIndex, std::function<void()> onPulsePeak) {
  constexpr float RollSeconds = 1, GrowSeconds = 0.2f, ShrinkSeconds = 0.4f;
  speed = 0;
  targetSymbol = symbolIndex;
  // The animation starts at the first symbol, makes a full turn and continues to the target.
  const float targetPosition = static_cast<float>(symbolIndex) / static_cast<float>(symbols.size());
  const float turns = 1 + targetPosition;

  AnimationSequence sequence(timeline);
  sequence.AppendAnimation(RollSeconds, Easing::ElasticOut,
                           [this, turns](float progress) { position = Fraction(turns * progress); });
  sequence.AppendAnimation(GrowSeconds, Easing::QuadIn,
                           [this](float progress) { middleSymbolScale = 1 + PulseGrowth * progress; });
  sequence.AppendCallback(std::move(onPulsePeak));
  sequence.AppendAnimation(ShrinkSeconds, Easing::QuadOut,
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
  painter.PushClip(Bounds());
  const float symbolsPerFrame = std::abs(frameMovement * static_cast<float>(symbols.size()));
  if (symbolsPerFrame > MinBlurredMovement) {
    // Draw the reel at several positions between this frame and the previous one.
    for (int copy = 0; copy < BlurCopies; ++copy) {
      const float offsetInTurns = frameMovement * static_cast<float>(copy) / BlurCopies;
      DrawSymbols(painter, position - offsetInTurns, BlurCopyOpacity);
    }
  } else {
    DrawSymbols(painter, position, /*opacity=*/1);
  }
  painter.PopClip();
}

// Draws the reel as it looks when it is turned to the given position. At 0, the first symbol is in the
// middle.
void Reel::DrawSymbols(Ui::ElementPainter& painter, float positionInTurns, float opacity) const {
  const auto symbolCount = static_cast<float>(symbols.size());
  const float symbolSpacing = SymbolSpacingFraction * Bounds().width;
  for (std::size_t i = 0; i < symbols.size(); ++i) {
    const float symbolPosition = static_cast<float>(i) / symbolCount;
    // The distance is 0 for the symbol in the middle, and 1 for the next symbol above it.
    const float distanceInSymbols = WrapToHalfTurn(symbolPosition - positionInTurns) * symbolCount;
    const bool isInMiddle = std::abs(distanceInSymbols) < MaxMiddleSymbolDistance;
    const float scale = isInMiddle ? middleSymbolScale : 1;
    DrawSymbol(painter, symbols[i], distanceInSymbols * symbolSpacing, scale, opacity);
  }
}

// Draws a symbol unless it is outside of the reel's area. `y`: its height above the middle of the reel, in
// canvas units.
void Reel::DrawSymbol(Ui::ElementPainter& painter, const TexturePtr& symbol, float y, float scale,
                      float opacity) const {
  const float width = SymbolWidthFraction * Bounds().width * scale;
  const float height = width * static_cast<float>(symbol->Height()) / static_cast<float>(symbol->Width());
  const Vec2 center = Bounds().Center() + Vec2{0, y};
  const Rect symbolArea{center.x - width / 2, center.y - height / 2, width, height};
  const bool isVisible = !symbolArea.Intersect(Bounds()).IsEmpty();
  if (!isVisible) return;
  const Rect wholeTexture{0, 0, 1, 1};
  painter.DrawTexture(symbol, symbolArea, wholeTexture, /*cornerRadius=*/0, {1, 1, 1, opacity});
}

}  // namespace Plotvane
