#pragma once

#include <memory>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// A mutex for tasks: `Lock` waits until no other task holds a guard.
class AsyncMutex {
 public:
  using Guard = std::shared_ptr<const void>;

  Task<Guard> Lock(Scheduler& scheduler) {
    const std::function<bool()> isFree = [this] { return current.expired(); };
    co_await scheduler.Until(isFree);
    const Guard guard = std::make_shared<char>();
    current = guard;
    co_return guard;
  }

 private:
  std::weak_ptr<const void> current;
};

}  // namespace Plotvane
