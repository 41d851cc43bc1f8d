#pragma once

#include "Pixels.h"
#include "base/Assets.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/Layout.h"

namespace Plotvane::Ui {

/// A canvas of 720 x 1280 units and pixels, and somebody who taps on it.
class PlayerTest : public testing::Test {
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

  Element& Show(std::string_view xml) {
    std::string error;
    auto layout = layouts.ReadText(xml, "test", error);
    EXPECT_TRUE(layout) << error;
    Element& shown = canvas->Root().Add(layout ? std::move(layout) : std::make_shared<Element>());
    canvas->LayOutNow();
    return shown;
  }

  InputUse Frame() {
    const InputUse use = canvas->Update(FrameSeconds, input);
    canvas->LayOutNow();
    input = {.pointer = input.pointer, .pointerInside = true, .pointerDown = input.pointerDown};
    return use;
  }
  InputUse Press(Vec2 place) {
    input.pointer = place;
    input.pointerInside = input.pointerDown = input.pointerPressed = true;
    return Frame();
  }
  InputUse Move(Vec2 place) {
    input.pointer = place;
    return Frame();
  }
  InputUse Release() {
    input.pointerDown = false;
    input.pointerReleased = true;
    return Frame();
  }
  InputUse Tap(Vec2 place) {
    const InputUse use = Press(place);
    Release();
    return use;
  }
  /// In pixels.
  Vec2 Middle(const Element& element) const {
    return element.ToCanvas().Apply(element.Area().Center()) * canvas->PixelsPerUnit();
  }
  void Tap(const Element& element) { Tap(Middle(element)); }
  /// Longer than between the two clicks of a double click.
  void Pause() {
    for (int i = 0; i < 10; ++i) Frame();
  }
  bool PressBack() {
    input.backPressed = true;
    return Frame().back;
  }
  InputUse PressSpace() {
    input.spacePressed = true;
    return Frame();
  }
  void Type(std::string text) {
    input.text = std::move(text);
    Frame();
  }
  void Type(EditKey key) {
    input.keys = {key};
    Frame();
  }

  Window* const window = Testing::SharedWindow(720, 1280);
  std::unique_ptr<Canvas> canvas;
  LayoutReader layouts;
  Input input;
};

}  // namespace Plotvane::Ui
