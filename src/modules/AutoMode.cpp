#include "modules/AutoMode.h"

#include <algorithm>

namespace Plotvane {

void AutoMode::SetSpeed(float normalizedSpeed) {
  // Slowest: 50 ms per code unit, but at least 3 s. Fastest: 10 ms, but at least 1 s.
  minSeconds = 3 - 2 * normalizedSpeed;
  secondsPerCodeUnit = 0.05f - 0.04f * normalizedSpeed;
}

void AutoMode::StartReadingTimer(std::size_t textLength) {
  secondsLeft = std::max(minSeconds, secondsPerCodeUnit * static_cast<float>(textLength));
}

void AutoMode::AdvanceTimer(float seconds) {
  if (secondsLeft > 0) secondsLeft -= seconds;
}

bool AutoMode::InterruptIfOn() {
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
