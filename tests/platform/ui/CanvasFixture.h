#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "Pixels.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane::Ui {

/// Fixture with a canvas of 720 x 1280 pixels, on which a unit is a pixel, and functions that simulate input.
/// Each of these functions runs at least one frame.
class CanvasTest : public testing::Test {
 protected:
  static constexpr float FrameSeconds = 1 / 30.0f;

  void SetUp() override;

  /// Adds a layout to the canvas, on top of the previous ones.
  Element& Show(std::string_view xml);

  /// Runs a frame with the current `input`, and prepares `input` for the next one.
  InputResult RunFrame();
  /// Runs frames for this simulated time.
  void WaitSeconds(float seconds);
  /// Waits until the next tap no longer counts as the second click of a double click.
  void WaitForDoubleClickTimeout();

  InputResult Press(Vec2 pixel);
  InputResult MovePointerTo(Vec2 pixel);
  InputResult ReleasePointer();
  /// Presses and releases the pointer. Returns the result of the press.
  InputResult Tap(Vec2 pixel);
  void Tap(const Element& element) { Tap(CenterPixel(element)); }
  Vec2 CenterPixel(const Element& element) const;

  /// Returns whether a back handler handled the key.
  bool PressBack();
  InputResult PressSpace();
  InputResult PressKey(EditKey key);
  void Type(std::string text);

  Window* const window = Testing::SharedWindow(720, 1280);
  std::unique_ptr<Canvas> canvas;
  LayoutReader layouts;
  Input input;
};

}  // namespace Plotvane::Ui
