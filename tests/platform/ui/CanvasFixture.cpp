#include "CanvasFixture.h"

#include "base/Assets.h"
#include "platform/text/DefaultFont.h"

namespace Plotvane::Ui {

void CanvasTest::SetUp() {
  std::string error;
  ASSERT_TRUE(window);
  auto font = LoadDefaultFont(error);
  ASSERT_TRUE(font) << error;
  canvas = std::make_unique<Canvas>(window->GetGraphics(), std::move(font));
  canvas->SetSize(720, 1280);
  error = layouts.ReadStyles(AssetPath("layouts/styles.xml"));
  ASSERT_EQ(error, "");
}

Element& CanvasTest::Show(std::string_view xml) {
  std::string error;
  auto layout = layouts.ReadText(xml, "test", error);
  EXPECT_TRUE(layout) << error;
  Element& shown = canvas->Root().Add(layout ? std::move(layout) : std::make_shared<Element>());
  canvas->LayOutNow();
  return shown;
}

InputResult CanvasTest::RunFrame() {
  const InputResult result = canvas->Update(FrameSeconds, input);
  canvas->LayOutNow();
  input = {.pointer = input.pointer, .pointerInside = true, .pointerDown = input.pointerDown};
  return result;
}

void CanvasTest::WaitSeconds(float seconds) {
  for (float time = 0; time < seconds; time += FrameSeconds) RunFrame();
}

void CanvasTest::WaitForDoubleClickTimeout() {
  for (int i = 0; i < 10; ++i) RunFrame();
}

InputResult CanvasTest::Press(Vec2 pixel) {
  input.pointer = pixel;
  input.pointerInside = input.pointerDown = input.pointerPressed = true;
  return RunFrame();
}

InputResult CanvasTest::MovePointerTo(Vec2 pixel) {
  input.pointer = pixel;
  return RunFrame();
}

InputResult CanvasTest::ReleasePointer() {
  input.pointerDown = false;
  input.pointerReleased = true;
  return RunFrame();
}

InputResult CanvasTest::Tap(Vec2 pixel) {
  const InputResult result = Press(pixel);
  ReleasePointer();
  return result;
}

Vec2 CanvasTest::CenterPixel(const Element& element) const {
  return element.TransformToCanvas().Apply(element.Bounds().Center()) * canvas->PixelsPerUnit();
}

bool CanvasTest::PressBack() {
  input.backPressed = true;
  return RunFrame().isBackConsumed;
}

InputResult CanvasTest::PressSpace() {
  input.spacePressed = true;
  return RunFrame();
}

InputResult CanvasTest::PressKey(EditKey key) {
  input.keys = {key};
  return RunFrame();
}

void CanvasTest::Type(std::string text) {
  input.text = std::move(text);
  RunFrame();
}

}  // namespace Plotvane::Ui
