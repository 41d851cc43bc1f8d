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
  using Request = Task<Result<Response>>;

  explicit Prefetch(Scheduler& scheduler) : scheduler(scheduler) {}

  /// `requestId`: identifies the request, for example the episode's id.
  void Start(int requestId, Request request) {
    pending = std::make_unique<PendingRequest>();
    pending->requestId = requestId;
    pending->task = scheduler.Start(SendAndFulfillPromise(std::move(request), pending->response));
  }
  void Discard() { pending.reset(); }
  /// Waits until the request has succeeded or failed. Returns immediately if there is none.
  Task<> WaitUntilFinished() const {
    if (!pending) co_return;
    // Copy the promise: `pending` may be reset while this task waits.
    const Promise<Result<Response>> response = pending->response;
    co_await response.Wait(scheduler);
  }

  /// Waits for the prefetch, if any, and returns its response. Sends `fallbackRequest` instead if there was
  /// no prefetch, if it had another id, or if it had already failed before this call.
  Task<Result<Response>> GetResponseOrSend(int requestId, Request fallbackRequest) {
    if (pending) {
      const std::unique_ptr<PendingRequest> prefetch = std::move(pending);
      const bool wasFinished = prefetch->response.IsSet();
      const Result<Response> response = co_await prefetch->response.Wait(scheduler);
      const bool isSameRequest = prefetch->requestId == requestId;
      // If the prefetch failed some time ago, try again: the connection may be better now.
      const bool shouldRetry = wasFinished && !response;
      if (isSameRequest && !shouldRetry) co_return response;
    }
    co_return co_await std::move(fallbackRequest);
  }

 private:
  struct PendingRequest {
    int requestId = 0;
    Promise<Result<Response>> response;
    Scheduler::Handle task;
    /// Cancels the request if it is still running.
    ~PendingRequest() { task.Stop(); }
  };

  static Task<> SendAndFulfillPromise(Request request, Promise<Result<Response>> promise) {
    Result<Response> response = co_await std::move(request);
    promise.Set(std::move(response));
  }

  Scheduler& scheduler;
  std::unique_ptr<PendingRequest> pending;
};

}  // namespace Plotvane
