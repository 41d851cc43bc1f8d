#pragma once

#include <cstdint>

#include "base/Clock.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Counts down to a moment as "01:30:00" (whole days are left out) and is gone when nothing is left.
class CountdownLabelUI {
 public:
  CountdownLabelUI(Ui::Text& text, const Clock& clock) : text(text), clock(clock) { UpdateTimer(); }

  void StartCountdown(int seconds);
  int SecondsLeft() const;
  /// To be called in every frame in which the label may be seen.
  void UpdateTimer();

 private:
  Ui::Text& text;
  const Clock& clock;
  std::int64_t endTime = 0;
  int shownSeconds = -1;
};

}  // namespace Plotvane
