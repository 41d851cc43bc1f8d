#include "modules/AutoMode.h"

#include <algorithm>

namespace Plotvane {

void AutoMode::SetSpeed(float speed) {
  // Slowest: 50 ms per code unit, but at least 3 s. Fastest: 10 ms, but at least 1 s.
  minSeconds = 3 - 2 * speed;
  secondsPerCodeUnit = 0.05f - 0.04f * speed;
}

void AutoMode::StartTimer(std::size_t length) {
  secondsLeft = std::max(minSeconds, secondsPerCodeUnit * static_cast<float>(length));
}

bool AutoMode::UpdateTimer(float seconds) {
  if (secondsLeft > 0) secondsLeft -= seconds;
  return secondsLeft <= 0;
}

bool AutoMode::Interrupt() {
  if (!isOn) return false;
  isOn = false;
  willResume = !staysOffAfterChoice;
  return true;
}

bool AutoMode::Resume() {
  // The setting may have changed since the interruption.
  const bool resumes = willResume && !staysOffAfterChoice;
  willResume = false;
  if (resumes) isOn = true;
  return resumes;
}

}  // namespace Plotvane
