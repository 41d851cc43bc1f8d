#include "modules/AutoMode.h"

#include <algorithm>

#include "base/Utf.h"

namespace Plotvane {

void AutoMode::SetSpeed(float normalizedSpeed) {
  // At the slowest speed, a text stays for 50 ms per UTF-16 code unit, but at least 3 s. At the fastest
  // speed, it stays for 10 ms per code unit, but at least 1 s.
  minSeconds = 3 - 2 * normalizedSpeed;
  secondsPerCodeUnit = 0.05f - 0.04f * normalizedSpeed;
}

void AutoMode::StartReadingTimer(const std::string& text) {
  secondsLeft = std::max(minSeconds, secondsPerCodeUnit * static_cast<float>(Utf16Length(text)));
}

void AutoMode::AdvanceTimer(float seconds) {
  if (secondsLeft > 0) secondsLeft -= seconds;
}

bool AutoMode::InterruptIfEnabled() {
  if (!isEnabled) return false;
  isEnabled = false;
  willResume = !staysOffAfterChoice;
  return true;
}

bool AutoMode::ResumeIfInterrupted() {
  // Check `staysOffAfterChoice` again: the player may have changed this setting since auto mode was
  // interrupted.
  const bool resumes = willResume && !staysOffAfterChoice;
  willResume = false;
  if (resumes) isEnabled = true;
  return resumes;
}

}  // namespace Plotvane
