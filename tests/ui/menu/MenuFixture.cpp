#include "MenuFixture.h"

namespace Plotvane {
namespace {

Ui::Element* FindVisible(Ui::Element& element, std::string_view name) {
  if (!element.IsActive()) return nullptr;
  if (element.name == name) return &element;
  for (const auto& child : element.Children()) {
    if (Ui::Element* found = FindVisible(*child, name)) return found;
  }
  return nullptr;
}

}  // namespace

void MenuTest::SetUp() {
  CanvasTest::SetUp();
  texts.SetI18N(LocalizedText::BuiltInTexts("en"));
  std::string error;
  menu = MenuUI::Create(*canvas, texts, scheduler, clock, error);
  ASSERT_TRUE(menu) << error;
  loading = LoadingUI::Create(*canvas, texts, scheduler, error);
  ASSERT_TRUE(loading) << error;
  loading->HideScreen();
}

Ui::Element& MenuTest::Get(const char* name) {
  Ui::Element* found = FindVisible(canvas->Root(), name);
  if (found) return *found;
  ADD_FAILURE() << name << " is not shown";
  return canvas->Root();
}

bool MenuTest::IsShown(const char* name) {
  return FindVisible(canvas->Root(), name);
}

void MenuTest::WaitForInputDelay() {
  for (int i = 0; i < 26; ++i) RunFrame();
  scheduler.Step(FrameSeconds);
}

void MenuTest::TapOn(const char* name) {
  WaitForInputDelay();
  Tap(Get(name));
  scheduler.Step(FrameSeconds);
}

void MenuTest::PressBackKey() {
  PressBack();
  scheduler.Step(FrameSeconds);
}

}  // namespace Plotvane
