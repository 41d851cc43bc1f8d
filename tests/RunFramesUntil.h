#pragma once

#include <chrono>
#include <thread>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Runs frames until the condition is true. Returns false if that takes longer than a minute.
template <class Condition>
bool RunFramesUntil(Scheduler& scheduler, const Condition& condition, double frameTime = 0.001) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    scheduler.Step(frameTime);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace Plotvane
