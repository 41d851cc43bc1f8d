#pragma once

#include <functional>

#include "app/GameServiceRecords.h"
#include "app/Reminders.h"
#include "base/Clock.h"
#include "base/Result.h"
#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Requests a ticket refill when it is due: the server refills tickets over time, but only on request.
class RefillTimer {
 public:
  using UserStatus = GameServiceRecords::UserStatus;

  RefillTimer(Scheduler& scheduler, const Clock& serverClock, Reminders& reminders)
      : scheduler(scheduler), serverClock(serverClock), reminders(reminders) {}
  ~RefillTimer() {
    waitTask.Stop();
    requestTask.Stop();
  }

  /// Asks the server for the ticket refill. The server does nothing if none is due yet.
  std::function<Task<Result<GameServiceRecords::TicketRefill>>()> requestRefill;
  /// Called with the balances after each request. Must call `Schedule` with them.
  std::function<void(const UserStatus&)> onStatusReceived;

  /// Schedules the refill request and a notification for `status.freeTicketTime`. Cancels the previously
  /// scheduled request.
  void Schedule(const UserStatus& status);

 private:
  Task<> RequestRefillWhenDue(int dueUnixTime);
  Task<> SendRefillRequest();

  Scheduler& scheduler;
  const Clock& serverClock;
  Reminders& reminders;
  Scheduler::Handle waitTask;
  /// Separate from `waitTask`, so that `Schedule` doesn't stop a request in progress: its response may be
  /// newer than the status that was passed to `Schedule`.
  Scheduler::Handle requestTask;
  /// The next request isn't sent before this time, in seconds of the scheduler's clock.
  double earliestRequest = 0;
};

}  // namespace Plotvane
