#pragma once

#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <utility>

#include <gtest/gtest.h>

#include "RunFramesUntil.h"
#include "base/Result.h"

namespace Plotvane {

/// The result of a task. Empty until the task has finished.
template <class T>
using PendingResult = std::shared_ptr<const std::optional<T>>;

/// Starts a task and returns immediately.
template <class T>
PendingResult<T> StartTask(Scheduler& scheduler, Task<T> task) {
  struct Coroutine {
    static Task<> AwaitAndStoreResult(Task<T> task, std::shared_ptr<std::optional<T>> result) {
      *result = co_await std::move(task);
    }
  };
  const auto result = std::make_shared<std::optional<T>>();
  scheduler.Start(Coroutine::AwaitAndStoreResult(std::move(task), result));
  return result;
}

/// Runs tasks until they have finished. If a result isn't as expected, the functions report the caller's line
/// and the reason, and end the test.
class TaskRunner {
 public:
  using Location = std::source_location;

  /// `secondsPerFrame` is simulated time. Long frames shorten the waits before retries.
  explicit TaskRunner(double secondsPerFrame = 0.001) : secondsPerFrame(secondsPerFrame) {}

  template <class T>
  T Await(Task<T> task, Location caller = Location::current()) {
    const auto result = StartTask(scheduler, std::move(task));
    const bool isFinished = RunFramesUntil(
        scheduler, [&] { return result->has_value(); }, secondsPerFrame);
    if (!isFinished) FailTest("the task takes longer than a minute", caller);
    return **result;
  }
  /// Returns the value of a task that must succeed.
  template <class T>
  T AwaitSuccess(Task<Result<T>> task, Location caller = Location::current()) {
    Result<T> result = Await(std::move(task), caller);
    if (!result) FailTest("the task failed: " + result.error().message, caller);
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }
  /// Returns the error of a task that must fail.
  template <class T>
  Failure AwaitFailure(Task<Result<T>> task, Location caller = Location::current()) {
    const Result<T> result = Await(std::move(task), caller);
    if (result) FailTest("the task succeeded, but it must fail", caller);
    return result.error();
  }

  Scheduler scheduler;

 private:
  [[noreturn]] static void FailTest(const std::string& message, const Location& caller) {
    const int line = static_cast<int>(caller.line());
    ADD_FAILURE_AT(caller.file_name(), line) << message;
    // Google Test ignores this exception, because the failure has been reported.
    throw testing::AssertionException(
        {testing::TestPartResult::kFatalFailure, caller.file_name(), line, message.c_str()});
  }

  const double secondsPerFrame;
};

}  // namespace Plotvane
