#pragma once

#include <memory>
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

  /// `subject` tells what it asks for.
  void Ask(int subject, Call call) {
    asked = std::make_unique<Asked>();
    asked->subject = subject;
    asked->call = scheduler.Start(Receive(std::move(call), asked->answer));
  }
  void Forget() { asked.reset(); }
  /// Sends `next` when that is answered.
  template <class Next>
  Task<Result<Next>> Before(Task<Result<Next>> next) const {
    if (asked) {
      const auto answer = asked->answer;
      co_await answer.Received(scheduler);
    }
    co_return co_await std::move(next);
  }

  /// The answer to what was asked ahead, if that was the same; otherwise `call` is sent once that is over. So
  /// it is when the earlier call failed before anybody waited for it: things may be better now.
  Call Take(int subject, Call call) {
    if (const auto earlier = std::move(asked)) {
      const bool isOver = earlier->answer.IsSet();
      const Result<Response> received = co_await earlier->answer.Received(scheduler);
      if (earlier->subject == subject && (!isOver || received)) co_return received;
    }
    co_return co_await std::move(call);
  }

 private:
  /// The call goes with whoever waits for it.
  struct Asked {
    int subject = 0;
    Answer<Result<Response>> answer;
    Scheduler::Handle call;
    ~Asked() { call.Stop(); }
  };

  static Task<> Receive(Call call, Answer<Result<Response>> answer) {
    Result<Response> received = co_await std::move(call);
    answer.Set(std::move(received));
  }

  Scheduler& scheduler;
  std::unique_ptr<Asked> asked;
};

}  // namespace Plotvane
