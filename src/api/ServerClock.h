#pragma once

#include "base/Clock.h"

namespace Plotvane {

/// The time as the server has it. A device's own clock may be wrong by days, while what the server promises
/// for ten o'clock comes at ten by its clock.
class ServerClock : public Clock {
 public:
  explicit ServerClock(const Clock& device) : device(device) {}

  Time Now() const override { return device.Now() + ahead; }
  /// What the server's clock has shown a moment ago.
  void Set(Time told) {
    // It is told in whole seconds, and takes a while to get here.
    constexpr std::chrono::seconds tolerance{5};
    const auto difference = told - Now();
    if (difference > tolerance || difference < -tolerance) ahead += difference;
  }

 private:
  const Clock& device;
  Time::duration ahead{0};
};

}  // namespace Plotvane
