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

  /// The clock is the server's.
  RefillTimer(Scheduler& scheduler, const Clock& clock, Reminders& reminders)
      : scheduler(scheduler), clock(clock), reminders(reminders) {}
  ~RefillTimer() {
    waiting.Stop();
    asking.Stop();
  }

  /// Sends the request. The server refills nothing if it is too early.
  std::function<Task<Result<GameServiceRecords::TicketRefill>>()> requestRefill;
  /// Called with the balances after each request. Must call `Schedule` with them.
  std::function<void(const UserStatus&)> onStatusReceived;

  /// Schedules a request and a notification for the time at which `status` says that tickets are refilled.
  /// Cancels the previously scheduled request.
  void Schedule(const UserStatus& status);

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
