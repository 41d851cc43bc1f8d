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

  /// `requestedId`: identifies what is requested, for example the season.
  void Start(int requestedId, Call call) {
    pending = std::make_unique<PendingRequest>();
    pending->requestedId = requestedId;
    pending->call = scheduler.Start(FulfillPromise(std::move(call), pending->response));
  }
  void Discard() { pending.reset(); }
  /// Sends `next` as soon as the prefetch has finished, or immediately if there is none.
  template <class Next>
  Task<Result<Next>> SendAfterPrefetch(Task<Result<Next>> next) const {
    if (pending) {
      // Copy the promise: `pending` may be reset while this task waits.
      const Promise<Result<Response>> response = pending->response;
      co_await response.Wait(scheduler);
    }
    co_return co_await std::move(next);
  }

  /// Returns the response to the prefetch if its `requestedId` matches. Otherwise waits for the prefetch and
  /// then sends `call`. Also sends `call` if the prefetch has already failed: the connection may be better
  /// now.
  Call GetOrRequest(int requestedId, Call call) {
    if (pending) {
      const std::unique_ptr<PendingRequest> prefetch = std::move(pending);
      const bool wasFinished = prefetch->response.IsSet();
      const Result<Response> response = co_await prefetch->response.Wait(scheduler);
      const bool isSameId = prefetch->requestedId == requestedId;
      const bool hadFailed = wasFinished && !response;
      if (isSameId && !hadFailed) co_return response;
    }
    co_return co_await std::move(call);
  }

 private:
  struct PendingRequest {
    int requestedId = 0;
    Promise<Result<Response>> response;
    Scheduler::Handle call;
    /// Cancels the request if it is still running.
    ~PendingRequest() { call.Stop(); }
  };

  static Task<> FulfillPromise(Call call, Promise<Result<Response>> promise) {
    Result<Response> response = co_await std::move(call);
    promise.Set(std::move(response));
  }

  Scheduler& scheduler;
  std::unique_ptr<PendingRequest> pending;
};

}  // namespace Plotvane
