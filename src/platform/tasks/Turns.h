#pragma once

#include <memory>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Lets one flow after the other pass: each keeps what `Next` gave it for as long as it needs.
class Turns {
 public:
  using Turn = std::shared_ptr<const void>;

  Task<Turn> Next(Scheduler& scheduler) {
    const std::function<bool()> isFree = [this] { return taken.expired(); };
    co_await scheduler.Until(isFree);
    const Turn turn = std::make_shared<char>();
    taken = turn;
    co_return turn;
  }

 private:
  std::weak_ptr<const void> taken;
};

}  // namespace Plotvane
