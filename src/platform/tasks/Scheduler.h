#pragma once

#include <chrono>
#include <condition_variable>
#include <coroutine>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/tasks/Task.h"

namespace Plotvane {

/// Runs coroutines on the main thread. Once per frame, it resumes those whose wait is over, in the order in
/// which they were suspended. Its clock is the sum of the frame times passed to `Step`, so that tests can
/// simulate an hour instantly.
class Scheduler {
 public:
  class Awaiter;
  struct StartedTask;

  /// Refers to a started task. Destroying the handle doesn't stop the task.
  class Handle {
   public:
    Handle() = default;
    /// Ends the task and destroys its local variables. A task that stops itself keeps running until it
    /// suspends at a `co_await`.
    void Stop();
    bool IsDone() const;

   private:
    friend class Scheduler;
    std::weak_ptr<StartedTask> task;
  };

  Scheduler() = default;
  ~Scheduler();
  Scheduler(const Scheduler&) = delete;
  Scheduler& operator=(const Scheduler&) = delete;

  /// Runs the task until it first suspends. `Step` and `ResumeEndOfFrameTasks` resume it later.
  Handle Start(Task<> task);

  /// Ends all tasks. Must be called before the objects that they use are destroyed.
  void StopAll() { tasks.clear(); }

  /// Starts a frame: runs the actions posted by other threads, then resumes tasks.
  void Step(double elapsedSeconds);
  /// Resumes the tasks that wait for `EndOfFrame`. Called when a frame has been updated, before it is drawn.
  void ResumeEndOfFrameTasks();
  /// Blocks until `Step` has work to do. Returns false if the deadline passes first. Callers use this to run
  /// `Step` as soon as there is work instead of once per frame.
  bool WaitForWork(std::chrono::steady_clock::time_point deadline);

  /// Sum of all frame times so far.
  double TimeInSeconds() const { return now; }

  // Awaitables for tasks, as in `co_await scheduler.NextFrame()`.
  Awaiter NextFrame();
  Awaiter Delay(double seconds);
  Awaiter EndOfFrame();
  /// Waits until the condition is true. It is checked immediately and then once per frame. The condition must
  /// be a named variable of the coroutine: GCC 12 destroys a lambda in a `co_await` expression twice.
  Awaiter Until(const std::function<bool()>& condition);
  Awaiter Until(std::function<bool()>&& temporary) = delete;

  /// Runs `action` on the main thread at the start of the next frame. Can be called on any thread.
  void Post(std::function<void()> action);

 private:
  void ResumeCoroutine(std::coroutine_handle<> coroutine, std::shared_ptr<StartedTask> owningTask);
  void RemoveFinishedTasks();
  void RunPostedActions();
  void ResumeTasks(std::vector<Awaiter*>& awaiters, bool (*isDue)(const Awaiter&));
  static bool IsDue(const Awaiter& awaiter);

  double now = 0;
  std::vector<Awaiter*> frameAwaiters, endOfFrameAwaiters;
  std::vector<std::shared_ptr<StartedTask>> tasks;
  /// The task that is currently running. Null between tasks.
  StartedTask* runningTask = nullptr;

  /// Protects `postedActions`.
  std::mutex postMutex;
  std::condition_variable actionPosted;
  std::vector<std::function<void()>> postedActions;
};

/// An awaitable that suspends a task. The scheduler keeps a pointer to it until the task is resumed.
class Scheduler::Awaiter {
 public:
  ~Awaiter();
  Awaiter(const Awaiter&) = delete;
  Awaiter& operator=(const Awaiter&) = delete;

  bool await_ready() const { return condition && condition(); }
  void await_suspend(std::coroutine_handle<> suspended);
  void await_resume() const {}

 private:
  friend class Scheduler;
  Awaiter(Scheduler& scheduler, std::vector<Awaiter*>& awaiters, double dueTime,
          std::function<bool()> condition = {})
      : scheduler(scheduler), awaiters(awaiters), dueTime(dueTime), condition(std::move(condition)) {}

  Scheduler& scheduler;
  /// The scheduler's list that contains this awaiter.
  std::vector<Awaiter*>& awaiters;
  /// Ignored if `condition` is set.
  double dueTime;
  std::function<bool()> condition;
  std::coroutine_handle<> coroutine;
  /// The started task that `coroutine` is a part of.
  StartedTask* task = nullptr;
};

/// A value that is set later. Copies share the value: a callback calls `Set` on one copy, a task awaits
/// `Wait` on another. Only the first call to `Set` has an effect.
template <class T>
class Promise {
 public:
  void Set(T value) const {
    if (!*state) *state = std::move(value);
  }
  bool IsSet() const { return state->has_value(); }
  /// Waits for the value. If it isn't set yet, the task continues at the start of a later frame, not inside
  /// `Set`.
  Task<T> Wait(Scheduler& scheduler) const { return WaitForValue(scheduler, state); }

 private:
  using State = std::shared_ptr<std::optional<T>>;
  static Task<T> WaitForValue(Scheduler& scheduler, State state) {
    const std::function<bool()> isSet = [state] { return state->has_value(); };
    co_await scheduler.Until(isSet);
    co_return **state;
  }
  State state = std::make_shared<std::optional<T>>();
};

}  // namespace Plotvane
