#pragma once

#include <memory>
#include <utility>

#include "base/Result.h"
#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Sends a request before its response is needed, so that other requests can run at the same time.
template <class Response>
class Prefetch {
 public:
  using Call = Task<Result<Response>>;

  explicit Prefetch(Scheduler& scheduler) : scheduler(scheduler) {}

  /// `subject` identifies what is requested.
  void Start(int subject, Call call) {
    asked = std::make_unique<Asked>();
    asked->subject = subject;
    asked->call = scheduler.Start(Receive(std::move(call), asked->answer));
  }
  void Discard() { asked.reset(); }
  /// Sends `next` after the response to the prefetch has arrived; immediately if there's no prefetch.
  template <class Next>
  Task<Result<Next>> RunAfter(Task<Result<Next>> next) const {
    if (asked) {
      const auto answer = asked->answer;
      co_await answer.Wait(scheduler);
    }
    co_return co_await std::move(next);
  }

  /// Returns the response to the prefetch if the subject is the same. Otherwise sends `call` when the
  /// prefetch has finished. Also sends `call` if the prefetch had failed before this function was called: the
  /// connection may be better now.
  Call GetOrRequest(int subject, Call call) {
    if (const auto earlier = std::move(asked)) {
      const bool isOver = earlier->answer.IsSet();
      const Result<Response> received = co_await earlier->answer.Wait(scheduler);
      if (earlier->subject == subject && (!isOver || received)) co_return received;
    }
    co_return co_await std::move(call);
  }

 private:
  /// The call goes with whoever waits for it.
  struct Asked {
    int subject = 0;
    Promise<Result<Response>> answer;
    Scheduler::Handle call;
    ~Asked() { call.Stop(); }
  };

  static Task<> Receive(Call call, Promise<Result<Response>> answer) {
    Result<Response> received = co_await std::move(call);
    answer.Set(std::move(received));
  }

  Scheduler& scheduler;
  std::unique_ptr<Asked> asked;
};

}  // namespace Plotvane
