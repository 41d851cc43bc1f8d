#pragma once

#include "Pixels.h"
#include "base/Assets.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane::Ui {

/// Fixture with a canvas of 720 x 1280 pixels, on which a unit is a pixel, and functions that simulate input.
/// Each of these functions runs at least one frame.
class CanvasTest : public testing::Test {
 protected:
  static constexpr float FrameSeconds = 1 / 30.0f;

  void SetUp() override {
    std::string error;
    ASSERT_TRUE(window);
    auto font = LoadDefaultFont(error);
    ASSERT_TRUE(font) << error;
    canvas = std::make_unique<Canvas>(window->GetGraphics(), std::move(font));
    canvas->SetSize(720, 1280);
    error = layouts.ReadStyles(AssetPath("layouts/styles.xml"));
    ASSERT_EQ(error, "");
  }

  /// Adds a layout to the canvas, on top of the previous ones.
  Element& Show(std::string_view xml) {
    std::string error;
    auto layout = layouts.ReadText(xml, "test", error);
    EXPECT_TRUE(layout) << error;
    Element& shown = canvas->Root().Add(layout ? std::move(layout) : std::make_shared<Element>());
    canvas->LayOutNow();
    return shown;
  }

  /// Runs a frame with the current `input`, and prepares `input` for the next one.
  InputResult RunFrame() {
    const InputResult result = canvas->Update(FrameSeconds, input);
    canvas->LayOutNow();
    input = {.pointer = input.pointer, .pointerInside = true, .pointerDown = input.pointerDown};
    return result;
  }
  InputResult Press(Vec2 pixel) {
    input.pointer = pixel;
    input.pointerInside = input.pointerDown = input.pointerPressed = true;
    return RunFrame();
  }
  InputResult MovePointerTo(Vec2 pixel) {
    input.pointer = pixel;
    return RunFrame();
  }
  InputResult ReleasePointer() {
    input.pointerDown = false;
    input.pointerReleased = true;
    return RunFrame();
  }
  /// Presses and releases the pointer. Returns the result of the press.
  InputResult Tap(Vec2 pixel) {
    const InputResult result = Press(pixel);
    ReleasePointer();
    return result;
  }
  void Tap(const Element& element) { Tap(CenterPixel(element)); }
  Vec2 CenterPixel(const Element& element) const {
    return element.TransformToCanvas().Apply(element.Bounds().Center()) * canvas->PixelsPerUnit();
  }
  /// Waits until the next tap no longer counts as the second click of a double click.
  void WaitForDoubleClickTimeout() {
    for (int i = 0; i < 10; ++i) RunFrame();
  }
  /// Runs frames for this simulated time.
  void WaitSeconds(float seconds) {
    for (float time = 0; time < seconds; time += FrameSeconds) RunFrame();
  }
  InputResult PressBack() {
    input.backPressed = true;
    return RunFrame();
  }
  InputResult PressSpace() {
    input.spacePressed = true;
    return RunFrame();
  }
  void Type(std::string text) {
    input.text = std::move(text);
    RunFrame();
  }
  InputResult PressKey(EditKey key) {
    input.keys = {key};
    return RunFrame();
  }

  Window* const window = Testing::SharedWindow(720, 1280);
  std::unique_ptr<Canvas> canvas;
  LayoutReader layouts;
  Input input;
};

}  // namespace Plotvane::Ui
