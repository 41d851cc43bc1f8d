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

void CountdownLabelUI::UpdateTimer() {
  const int left = SecondsLeft();
  if (left == shownSeconds) return;
  shownSeconds = left;
  char digits[16];
  std::snprintf(digits, sizeof digits, "%02d:%02d:%02d", left / 3600 % 24, left / 60 % 60, left % 60);
  text.SetText(digits);
  text.SetActive(left > 0);
}

}  // namespace Plotvane
