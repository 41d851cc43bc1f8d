#include "modules/AutoMode.h"

#include <algorithm>

namespace Plotvane {

void AutoMode::SetSpeed(float speed) {
  // Slowest: 50 ms per code unit, but at least 3 s. Fastest: 10 ms, but at least 1 s.
  minSeconds = 3 - 2 * speed;
  secondsPerCodeUnit = 0.05f - 0.04f * speed;
}

void AutoMode::StartTimer(std::size_t textLength) {
  secondsLeft = std::max(minSeconds, secondsPerCodeUnit * static_cast<float>(textLength));
}

void AutoMode::AdvanceTimer(float seconds) {
  if (secondsLeft > 0) secondsLeft -= seconds;
}

bool AutoMode::Interrupt() {
  if (!isOn) return false;
  isOn = false;
  willResume = !staysOffAfterChoice;
  return true;
}

bool AutoMode::ResumeIfInterrupted() {
  // The setting may have changed since the interruption.
  const bool resumes = willResume && !staysOffAfterChoice;
  willResume = false;
  if (resumes) isOn = true;
  return resumes;
}

}  // namespace Plotvane
