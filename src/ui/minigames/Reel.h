#pragma once

#include <functional>
#include <vector>

#include "engine/CommandTimeline.h"
#include "platform/graphics/Texture.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// One reel of a slot machine: a vertical strip of symbols that wraps around. The result of a round is the
/// symbol in the middle.
class Reel : public Ui::Element {
 public:
  static constexpr int NoSymbol = -1;

  explicit Reel(std::vector<TexturePtr> symbols) : symbols(std::move(symbols)) {}

  /// Spins at a constant speed until `RollTo` is called.
  void Spin(float turnsPerSecond);
  /// Stops the reel with the given symbol in the middle. The symbol then pulses once: it grows and shrinks
  /// again. `onPulsePeak` is called when it is largest.
  void RollTo(int symbolIndex, std::function<void()> onPulsePeak);
  /// Stops immediately, with the first symbol in the middle.
  void Reset();
  void Tick(float seconds);

  /// Whether the animation that `RollTo` has started is still running.
  bool IsRolling() const { return timeline.GetRemaining() > 0; }
  /// Index of the symbol passed to `RollTo`, or `NoSymbol` after `Spin` or `Reset`.
  int TargetSymbol() const { return targetSymbol; }
  /// Rotation in turns, from 0 to 1. With 8 symbols, symbol 2 is in the middle at 0.25.
  float PositionInTurns() const { return position; }

  void Paint(Ui::ElementPainter& painter) const override;
  bool ClipsChildren() const override { return true; }

 private:
  void DrawSymbols(Ui::ElementPainter& painter, float positionInTurns, float opacity) const;
  void DrawSymbol(Ui::ElementPainter& painter, const TexturePtr& symbol, float y, float scale,
                  float opacity) const;

  const std::vector<TexturePtr> symbols;
  float position = 0;
  /// Rotation speed in turns per second.
  float speed = 0;
  int targetSymbol = NoSymbol;
  /// Scale of the symbol in the middle.
  float middleSymbolScale = 1;
  /// Rotation since the previous frame, in turns. Determines the motion blur.
  float frameMovement = 0;
  CommandTimeline timeline;
};

}  // namespace Plotvane
