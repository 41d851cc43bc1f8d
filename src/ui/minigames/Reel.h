#pragma once

#include <functional>
#include <vector>

#include "engine/CommandTimeline.h"
#include "platform/graphics/Texture.h"
#include "platform/ui/Element.h"

namespace Plotvane {

/// A drum with symbols that turns behind a window. The symbols lie on it one above the other and come round
/// again; the one in the middle counts.
class Reel : public Ui::Element {
 public:
  explicit Reel(std::vector<TexturePtr> symbols) : symbols(std::move(symbols)) {}

  /// In turns per second, until it is rolled to a symbol.
  void Spin(float turnsPerSecond);
  /// Stops at that symbol; `onSet` is called when it has come to rest there.
  void RollTo(int symbol, std::function<void()> onSet);
  /// Still, with the first symbol in the middle.
  void Reset();
  void Tick(float seconds);

  bool IsRolling() const { return timeline.GetRemaining() > 0; }
  /// Where it was last rolled to; -1 while it is on its way somewhere.
  int Target() const { return target; }
  /// In turns: a symbol is in the middle at its number by the number of all.
  float Position() const { return position; }

  void Paint(Ui::ElementPainter& painter) const override;
  bool ClipsChildren() const override { return true; }

 private:
  void DrawSymbols(Ui::ElementPainter& painter, float shift, float opacity) const;

  const std::vector<TexturePtr> symbols;
  float position = 0;
  float speed = 0;
  int target = -1;
  /// Of the symbol in the middle, which jumps at the player a little when it has come to rest.
  float boost = 1;
  /// In turns, since the last frame.
  float moved = 0;
  CommandTimeline timeline;
};

}  // namespace Plotvane
