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

/// Resumes waiting tasks, once per frame, in the order in which they began to wait. Its time is the sum of
/// the frame times it was given, so a test plays an hour in a moment.
class Scheduler {
 public:
  class Wait;
  struct Root;

  /// Refers to a started task. Dropping it changes nothing.
  class Handle {
   public:
    Handle() = default;
    /// The task is never resumed again; its locals are destroyed.
    void Stop();
    bool IsDone() const;

   private:
    friend class Scheduler;
    std::weak_ptr<Root> root;
  };

  Scheduler() = default;
  ~Scheduler();
  Scheduler(const Scheduler&) = delete;
  Scheduler& operator=(const Scheduler&) = delete;

  /// Runs the task up to its first wait, inside this call.
  Handle Start(Task<> task);

  /// Ends every task, for an owner whose parts the tasks use.
  void StopAll() { roots.clear(); }

  /// The start of a frame: results posted by other threads first, then the tasks that are due.
  void Step(double frameTime);
  /// The end of a frame's steps, before it is drawn.
  void EndFrame();
  /// Between two frames, for when nothing is to be seen that a step without time could disturb: sleeps until
  /// `Step` has something to do. False when there was nothing until then.
  bool AwaitWork(std::chrono::steady_clock::time_point until);

  /// Seconds since the beginning.
  double Now() const { return now; }

  // To be awaited by tasks.
  Wait NextFrame();
  Wait Seconds(double seconds);
  Wait EndOfFrame();
  /// At once when it holds already, otherwise asked in each frame. The condition has to be a named variable of
  /// the task: GCC 12 destroys a lambda that is written inside an awaiting expression twice.
  Wait Until(const std::function<bool()>& ready);
  Wait Until(std::function<bool()>&& ready) = delete;

  /// Runs `action` at the start of the next frame. Any thread may call.
  void Post(std::function<void()> action);

 private:
  void Run(std::shared_ptr<Root> root, std::coroutine_handle<> step);
  void Resume(std::vector<Wait*>& waiting, bool (*due)(const Wait&));
  static bool IsDue(const Wait& wait);
  void DropFinished();

  double now = 0;
  std::vector<Wait*> frameWaits, endWaits;
  std::vector<std::shared_ptr<Root>> roots;
  Root* active = nullptr;
  std::mutex postMutex;
  std::condition_variable news;
  std::vector<std::function<void()>> posted;
};

/// One place at which a task waits.
class Scheduler::Wait {
 public:
  ~Wait();
  Wait(const Wait&) = delete;
  Wait& operator=(const Wait&) = delete;

  bool await_ready() const { return ready && ready(); }
  void await_suspend(std::coroutine_handle<> waiter);
  void await_resume() const {}

 private:
  friend class Scheduler;
  Wait(Scheduler& scheduler, std::vector<Wait*>& list, double dueTime, std::function<bool()> ready = {})
      : scheduler(scheduler), list(list), dueTime(dueTime), ready(std::move(ready)) {}

  Scheduler& scheduler;
  std::vector<Wait*>& list;
  double dueTime;
  std::function<bool()> ready;
  std::coroutine_handle<> waiter;
  Root* root = nullptr;
};

/// A value that is set later. Copies share the value: a callback keeps one and calls `Set`, a task awaits
/// `Wait`. Only the first value counts.
template <class T>
class Promise {
 public:
  void Set(T value) const {
    if (!*state) *state = std::move(value);
  }
  bool IsSet() const { return state->has_value(); }
  /// Resumes the task at the start of a later frame, never inside `Set`. Doesn't wait if the value is already
  /// set.
  Task<T> Wait(Scheduler& scheduler) const { return WaitFor(scheduler, state); }

 private:
  using State = std::shared_ptr<std::optional<T>>;
  static Task<T> WaitFor(Scheduler& scheduler, State state) {
    const std::function<bool()> isKnown = [state] { return state->has_value(); };
    co_await scheduler.Until(isKnown);
    co_return **state;
  }
  State state = std::make_shared<std::optional<T>>();
};

}  // namespace Plotvane
