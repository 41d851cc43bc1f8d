#pragma once

#include <cstdint>

#include "base/Clock.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Shows the remaining time of a countdown as HH:MM:SS, without the number of days. The label is hidden when
/// the time is up.
class CountdownLabelUI {
 public:
  CountdownLabelUI(Ui::Text& text, const Clock& clock) : text(text), clock(clock) { UpdateTimer(); }

  void StartCountdown(int seconds);
  int SecondsLeft() const;
  /// Must be called in every frame in which the label may be visible.
  void UpdateTimer();

 private:
  Ui::Text& text;
  const Clock& clock;
  /// Unix time at which the countdown ends, in seconds.
  std::int64_t endTime = 0;
  int shownSeconds = -1;
};

}  // namespace Plotvane
