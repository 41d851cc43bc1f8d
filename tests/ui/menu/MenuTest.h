#pragma once

#include "TaskRunner.h"
#include "platform/ui/CanvasTest.h"
#include "ui/menu/LoadingUI.h"
#include "ui/menu/MenuUI.h"

namespace Plotvane {

/// Clock that advances only when a test changes `now`.
struct FakeClock : Clock {
  Time now{std::chrono::seconds(1'800'000'000)};
  Time Now() const override { return now; }
};

/// Fixture with the menus and the hidden loading screen, and functions that act like a player.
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
    loading->HideScreen();
  }

  /// Waits until new elements accept taps.
  void WaitForInputDelay() {
    for (int i = 0; i < 26; ++i) RunFrame();
    scheduler.Step(FrameSeconds);
  }
  /// Returns the first visible element with this name.
  Ui::Element& Get(const char* name) {
    Ui::Element* found = FindVisible(canvas->Root(), name);
    if (found) return *found;
    ADD_FAILURE() << name << " is not shown";
    return canvas->Root();
  }
  bool IsShown(const char* name) { return FindVisible(canvas->Root(), name); }
  /// Taps an element when its input delay is over, then runs the tasks that wait for the tap.
  void TapOn(const char* name) {
    WaitForInputDelay();
    Tap(Get(name));
    scheduler.Step(FrameSeconds);
  }
  void PressBackKey() {
    PressBack();
    scheduler.Step(FrameSeconds);
  }

  /// Starts a task that shows a dialog. The result is empty until the player has answered.
  template <class T>
  PendingResult<T> StartDialog(Task<T> dialog) {
    return StartTask(scheduler, std::move(dialog));
  }

  LocalizedText texts;
  FakeClock clock;
  Scheduler scheduler;
  std::unique_ptr<MenuUI> menu;
  std::unique_ptr<LoadingUI> loading;

 private:
  static Ui::Element* FindVisible(Ui::Element& element, std::string_view name) {
    if (!element.IsActive()) return nullptr;
    if (element.name == name) return &element;
    for (const auto& child : element.Children()) {
      if (Ui::Element* found = FindVisible(*child, name)) return found;
    }
    return nullptr;
  }
};

}  // namespace Plotvane
