#include "modules/AutoMode.h"

#include <algorithm>
#include <utility>

namespace Plotvane {

void AutoMode::SetSpeed(float speed) {
  shortest = -2 * speed + 3;
  perUnit = -0.04f * speed + 0.05f;
}

void AutoMode::Begin(std::size_t length) {
  timeLeft = std::max(shortest, perUnit * static_cast<float>(length));
}

bool AutoMode::Wait(float seconds) {
  if (timeLeft > 0) timeLeft -= seconds;
  return timeLeft <= 0;
}

bool AutoMode::Interrupt() {
  if (!std::exchange(isOn, false)) return false;
  isInterrupted = !staysOffAfterChoice;
  return true;
}

bool AutoMode::Continue() {
  if (!std::exchange(isInterrupted, false) || staysOffAfterChoice) return false;
  return isOn = true;
}

}  // namespace Plotvane
