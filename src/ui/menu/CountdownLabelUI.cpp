#include "ui/menu/CountdownLabelUI.h"

#include <algorithm>
#include <cstdio>

namespace Plotvane {

void CountdownLabelUI::StartCountdown(int seconds) {
  endTime = UnixNow(clock) + std::int64_t{seconds};
  UpdateTimer();
}

int CountdownLabelUI::SecondsLeft() const {
  return static_cast<int>(std::max<std::int64_t>(0, endTime - UnixNow(clock)));
}

// Shows the remaining time as HH:MM:SS, without the number of days. Hides the label when the time is up.
void CountdownLabelUI::UpdateTimer() {
  const int left = SecondsLeft();
  if (left == shownSeconds) return;
  shownSeconds = left;
  const int hours = left / 3600 % 24, minutes = left / 60 % 60, seconds = left % 60;
  char label[16];
  std::snprintf(label, sizeof label, "%02d:%02d:%02d", hours, minutes, seconds);
  text.SetText(label);
  text.SetActive(left > 0);
}

}  // namespace Plotvane
