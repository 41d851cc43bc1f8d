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

}  // namespace Plotvane
