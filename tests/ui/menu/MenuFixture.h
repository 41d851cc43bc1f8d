#pragma once

#include <memory>

#include "TaskRunner.h"
#include "platform/ui/CanvasFixture.h"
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
  void SetUp() override;

  /// Returns the first visible element with this name. The test fails if there is none.
  Ui::Element& Get(const char* name);
  bool IsShown(const char* name);

  /// Waits until new elements accept taps.
  void WaitForInputDelay();
  /// Taps an element when its input delay is over, then runs the tasks that wait for the tap.
  void TapOn(const char* name);
  void PressBackKey();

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
};

}  // namespace Plotvane
