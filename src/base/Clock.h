#pragma once

#include <chrono>

namespace Plotvane {

/// The system's date and time. Code that needs them receives a Clock, so that tests can set the time.
class Clock {
 public:
  using Time = std::chrono::system_clock::time_point;
  virtual ~Clock() = default;
  virtual Time Now() const { return std::chrono::system_clock::now(); }
};

/// Returns the Unix time in whole seconds. The server sends all times in this format.
inline int UnixNow(const Clock& clock) {
  return static_cast<int>(std::chrono::floor<std::chrono::seconds>(clock.Now()).time_since_epoch().count());
}

}  // namespace Plotvane
