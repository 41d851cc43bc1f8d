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
  class Wait;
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

  /// Runs the task until it first suspends. `Step` and `EndFrame` resume it later.
  Handle Start(Task<> task);

  /// Ends all tasks. Must be called before the objects that they use are destroyed.
  void StopAll() { tasks.clear(); }

  /// Starts a frame: runs the actions posted by other threads, then resumes tasks.
  void Step(double elapsedSeconds);
  /// Resumes the tasks that wait for `EndOfFrame`. Called when a frame has been updated, before it is drawn.
  void EndFrame();
  /// Blocks until `Step` has work to do. Returns false if the deadline passes first. Callers use this to run
  /// `Step` as soon as there is work instead of once per frame.
  bool AwaitWork(std::chrono::steady_clock::time_point deadline);

  /// Sum of all frame times so far.
  double TimeInSeconds() const { return now; }

  // Awaitables for tasks, as in `co_await scheduler.NextFrame()`.
  Wait NextFrame();
  Wait Delay(double seconds);
  Wait EndOfFrame();
  /// Waits until the condition is true. It is checked immediately and then once per frame. The condition must
  /// be a named variable of the coroutine: GCC 12 destroys a lambda in a `co_await` expression twice.
  Wait Until(const std::function<bool()>& condition);
  Wait Until(std::function<bool()>&& condition) = delete;

  /// Runs `action` on the main thread at the start of the next frame. Can be called on any thread.
  void Post(std::function<void()> action);

 private:
  void Run(std::shared_ptr<StartedTask> task, std::coroutine_handle<> coroutine);
  void RemoveFinishedTasks();
  void RunPostedActions();
  void ResumeTasks(std::vector<Wait*>& waits, bool (*isDue)(const Wait&));
  static bool IsDue(const Wait& wait);

  double now = 0;
  std::vector<Wait*> frameWaits, endOfFrameWaits;
  std::vector<std::shared_ptr<StartedTask>> tasks;
  /// The task that is currently running. Null between tasks.
  StartedTask* runningTask = nullptr;

  /// Protects `postedActions`.
  std::mutex postMutex;
  std::condition_variable actionPosted;
  std::vector<std::function<void()>> postedActions;
};

/// An awaitable that suspends a task. The scheduler keeps a pointer to it until the task is resumed.
class Scheduler::Wait {
 public:
  ~Wait();
  Wait(const Wait&) = delete;
  Wait& operator=(const Wait&) = delete;

  bool await_ready() const { return condition && condition(); }
  void await_suspend(std::coroutine_handle<> suspended);
  void await_resume() const {}

 private:
  friend class Scheduler;
  Wait(Scheduler& scheduler, std::vector<Wait*>& waits, double dueTime, std::function<bool()> condition = {})
      : scheduler(scheduler), waits(waits), dueTime(dueTime), condition(std::move(condition)) {}

  Scheduler& scheduler;
  /// The scheduler's list that this wait belongs to.
  std::vector<Wait*>& waits;
  /// Ignored if there is a condition.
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
