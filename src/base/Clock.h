#pragma once

#include <chrono>

namespace Plotvane {

/// The wall clock, passed to whoever needs it, so that a test can set it.
class Clock {
 public:
  using Time = std::chrono::system_clock::time_point;
  virtual ~Clock() = default;
  virtual Time Now() const { return std::chrono::system_clock::now(); }
};

/// Whole seconds since 1970, as all times that the server tells.
inline int UnixNow(const Clock& clock) {
  return static_cast<int>(std::chrono::floor<std::chrono::seconds>(clock.Now()).time_since_epoch().count());
}

}  // namespace Plotvane
