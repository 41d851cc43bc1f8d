#include "ui/menu/CountdownLabelUI.h"

#include <algorithm>
#include <cstdio>

namespace Plotvane {

std::int64_t CountdownLabelUI::Now() const {
  return std::chrono::floor<std::chrono::seconds>(clock.Now()).time_since_epoch().count();
}

void CountdownLabelUI::StartCountdown(int seconds) {
  endTime = Now() + seconds;
  UpdateTimer();
}

int CountdownLabelUI::SecondsLeft() const {
  return static_cast<int>(std::max<std::int64_t>(0, endTime - Now()));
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
