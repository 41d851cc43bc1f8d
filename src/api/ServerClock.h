#pragma once

#include "base/Clock.h"

namespace Plotvane {

/// The server's time. Events such as ticket refills follow the server's clock, while the device's clock may
/// be off by days.
class ServerClock : public Clock {
 public:
  explicit ServerClock(const Clock& deviceClock) : deviceClock(deviceClock) {}

  Time Now() const override { return deviceClock.Now() + offset; }
  void Set(Time serverTime) {
    // The server sends whole seconds, and the response takes time to arrive. Without a tolerance, the clock
    // would jump with each response.
    constexpr std::chrono::seconds tolerance{5};
    const Time::duration difference = serverTime - Now();
    if (difference > tolerance || difference < -tolerance) offset += difference;
  }

 private:
  const Clock& deviceClock;
  /// The server's time minus the device's time.
  Time::duration offset{0};
};

}  // namespace Plotvane
