#pragma once

#include <memory>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// A mutex for coroutines: `Lock` waits until no other task holds a guard.
class AsyncMutex {
 public:
  /// The mutex is unlocked when the last copy of the guard is destroyed.
  using Guard = std::shared_ptr<const void>;

  Task<Guard> Lock(Scheduler& scheduler) {
    const std::function<bool()> isUnlocked = [this] { return currentGuard.expired(); };
    co_await scheduler.Until(isUnlocked);
    co_return TryLock();
  }
  /// Returns null if another task holds a guard.
  Guard TryLock() {
    if (!currentGuard.expired()) return nullptr;
    const Guard guard = std::make_shared<char>();
    currentGuard = guard;
    return guard;
  }

 private:
  std::weak_ptr<const void> currentGuard;
};

}  // namespace Plotvane
