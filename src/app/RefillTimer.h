#pragma once

#include <functional>

#include "app/GameServiceRecords.h"
#include "app/Reminders.h"
#include "base/Clock.h"
#include "base/Result.h"
#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Tickets come back with time, but only when the server is asked for them.
class RefillTimer {
 public:
  using UserStatus = GameServiceRecords::UserStatus;

  /// The clock is the server's.
  RefillTimer(Scheduler& scheduler, const Clock& clock, Reminders& reminders)
      : scheduler(scheduler), clock(clock), reminders(reminders) {}
  ~RefillTimer() {
    waiting.Stop();
    asking.Stop();
  }

  /// Asks the server. It may be too early.
  std::function<Task<Result<GameServiceRecords::TicketRefill>>()> request;
  /// Hears of the balances after that, and is expected to call `Await` with them.
  std::function<void(const UserStatus&)> onAnswered;

  /// Each status tells anew when tickets are due.
  void Await(const UserStatus& status);

 private:
  Task<> AskAt(int time);
  Task<> Ask();

  Scheduler& scheduler;
  const Clock& clock;
  Reminders& reminders;
  Scheduler::Handle waiting;
  /// A status that comes meanwhile begins a new wait, but may be older than the answer.
  Scheduler::Handle asking;
  double nextRequest = 0;
};

}  // namespace Plotvane
