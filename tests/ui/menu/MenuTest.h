#pragma once

#include "platform/ui/CanvasTest.h"
#include "ui/menu/LoadingUI.h"
#include "ui/menu/MenuUI.h"

namespace Plotvane {

/// Clock that advances only when a test changes `now`.
struct FakeClock : Clock {
  Time now{std::chrono::seconds(1'800'000'000)};
  Time Now() const override { return now; }
};

/// The menus and the loading screen over a story, and somebody who taps.
class MenuTest : public Ui::CanvasTest {
 protected:
  void SetUp() override {
    CanvasTest::SetUp();
    texts.SetI18N(LocalizedText::BuiltInTexts("en"));
    std::string error;
    menu = MenuUI::Create(*canvas, texts, scheduler, clock, error);
    ASSERT_TRUE(menu) << error;
    loading = LoadingUI::Create(*canvas, texts, scheduler, error);
    ASSERT_TRUE(loading) << error;
    loading->ShowScreen(false);
  }

  void WaitForInputDelay() {
    for (int i = 0; i < 26; ++i) Frame();
    scheduler.Step(FrameSeconds);
  }
  /// The first element of that name that is shown.
  Ui::Element& Get(const char* name) {
    Ui::Element* found = FindShown(canvas->Root(), name);
    if (found) return *found;
    ADD_FAILURE() << name << " is not shown";
    return canvas->Root();
  }
  bool IsShown(const char* name) { return FindShown(canvas->Root(), name); }
  /// Waits like a person, taps, and lets the answer arrive.
  void Press(const char* name) {
    WaitForInputDelay();
    Tap(Get(name));
    scheduler.Step(FrameSeconds);
  }
  void PressBackKey() {
    PressBack();
    scheduler.Step(FrameSeconds);
  }

  /// Starts a question and writes its answer down.
  template <class T>
  std::shared_ptr<std::optional<T>> Ask(Task<T> question) {
    auto answer = std::make_shared<std::optional<T>>();
    scheduler.Start(Note(std::move(question), answer));
    return answer;
  }

  LocalizedText texts;
  FakeClock clock;
  Scheduler scheduler;
  std::unique_ptr<MenuUI> menu;
  std::unique_ptr<LoadingUI> loading;

 private:
  template <class T>
  static Task<> Note(Task<T> question, std::shared_ptr<std::optional<T>> answer) {
    *answer = co_await std::move(question);
  }
  static Ui::Element* FindShown(Ui::Element& element, std::string_view name) {
    if (!element.IsActive()) return nullptr;
    if (element.name == name) return &element;
    for (const auto& child : element.Children()) {
      if (Ui::Element* found = FindShown(*child, name)) return found;
    }
    return nullptr;
  }
};

}  // namespace Plotvane
