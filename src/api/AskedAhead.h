#pragma once

#include <utility>

#include "base/Result.h"
#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Sends a call before the step that needs its answer has its turn, so that others can be under way
/// meanwhile.
template <class Response>
class AskedAhead {
 public:
  using Call = Task<Result<Response>>;

  explicit AskedAhead(Scheduler& scheduler) : scheduler(scheduler) {}
  ~AskedAhead() { asking.Stop(); }
  AskedAhead(const AskedAhead&) = delete;
  AskedAhead& operator=(const AskedAhead&) = delete;

  /// `subject` tells what it asks for.
  void Ask(int subject, Call call) {
    asking.Stop();
    asked = subject;
    answer = {};
    asking = scheduler.Start(Receive(std::move(call), answer));
  }

  /// The answer to what was asked ahead, if that was the same; otherwise `call` is sent once that is over. So
  /// it is when the earlier call failed before anybody waited for it: things may be better now.
  Call Take(int subject, Call call) {
    const std::optional<int> earlier = std::exchange(asked, {});
    if (earlier) {
      const bool isOver = answer.IsSet();
      const Result<Response> received = co_await answer.Received(scheduler);
      if (earlier == subject && (received || !isOver)) co_return received;
    }
    co_return co_await std::move(call);
  }

 private:
  static Task<> Receive(Call call, Answer<Result<Response>> answer) {
    Result<Response> received = co_await std::move(call);
    answer.Set(std::move(received));
  }

  Scheduler& scheduler;
  std::optional<int> asked;
  Answer<Result<Response>> answer;
  Scheduler::Handle asking;
};

}  // namespace Plotvane
