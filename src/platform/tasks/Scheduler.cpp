#include "platform/tasks/Scheduler.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "base/Log.h"

namespace Plotvane {

/// A task passed to `Start`, with all coroutines that it awaits.
struct Scheduler::StartedTask : std::enable_shared_from_this<StartedTask> {
  explicit StartedTask(Task<> task) : task(std::move(task)) {}

  bool IsDone() const { return isStopped || task.handle.done(); }
  /// Logs the exception that ended the task, if any.
  void LogException() const;

  /// `task.handle` is null after `Handle::Stop` has destroyed the coroutine.
  Task<> task;
  bool isStopped = false;
  bool isRunning = false;
};

void Scheduler::StartedTask::LogException() const {
  const bool hasFinished = task.handle && task.handle.done();
  if (!hasFinished || !task.handle.promise().exception) return;
  try {
    std::rethrow_exception(task.handle.promise().exception);
  } catch (const std::exception& exception) {
    Log::Error(std::string("A task failed: ") + exception.what());
  } catch (...) {
    Log::Error("A task failed");
  }
}

// --- Tasks

Scheduler::~Scheduler() {
  // Destroy tasks and posted actions while all members of the scheduler still exist: their destructors may
  // call the scheduler.
  tasks.clear();
  postedActions.clear();
}

/// Ends the task by destroying its coroutine. Does nothing if the task has already been removed.
void Scheduler::Handle::Stop() {
  const std::shared_ptr<StartedTask> stopped = task.lock();
  if (!stopped) return;
  stopped->isStopped = true;
  // A running coroutine must not be destroyed. The next `Step` removes the task instead.
  if (stopped->isRunning || !stopped->task.handle) return;
  // Clear the handle first: the destructors of the task's variables may call `Stop` again.
  const auto coroutine = stopped->task.handle;
  stopped->task.handle = {};
  coroutine.destroy();
}

bool Scheduler::Handle::IsDone() const {
  const std::shared_ptr<StartedTask> started = task.lock();
  return !started || started->IsDone();
}

Scheduler::Handle Scheduler::Start(Task<> task) {
  const auto started = std::make_shared<StartedTask>(std::move(task));
  tasks.push_back(started);
  Handle handle;
  handle.task = started;
  ResumeCoroutine(started->task.handle, started);
  return handle;
}

/// Resumes a coroutine that is part of a task. Returns when the task suspends or finishes.
void Scheduler::ResumeCoroutine(std::coroutine_handle<> coroutine, std::shared_ptr<StartedTask> owningTask) {
  // Calls can be nested: a running task may start another one.
  StartedTask* const outerTask = runningTask;
  runningTask = owningTask.get();
  owningTask->isRunning = true;
  coroutine.resume();
  owningTask->isRunning = false;
  runningTask = outerTask;
}

void Scheduler::RemoveFinishedTasks() {
  const auto isDone = [](const std::shared_ptr<StartedTask>& task) { return task->IsDone(); };
  // Keeps the tasks alive until they are removed from the list: their destructors may start new tasks.
  std::vector<std::shared_ptr<StartedTask>> finished;
  std::ranges::copy_if(tasks, std::back_inserter(finished), isDone);
  std::erase_if(tasks, isDone);
  for (const std::shared_ptr<StartedTask>& task : finished) task->LogException();
}

// --- Frames

void Scheduler::Step(double elapsedSeconds) {
  now += elapsedSeconds;
  RemoveFinishedTasks();
  RunPostedActions();
  ResumeTasks(frameAwaiters, IsDue);
}

void Scheduler::ResumeEndOfFrameTasks() {
  ResumeTasks(endOfFrameAwaiters, [](const Awaiter&) { return true; });
}

/// Blocks until an action is posted or a task can resume. Returns false if the deadline passes first.
bool Scheduler::WaitForWork(std::chrono::steady_clock::time_point deadline) {
  if (std::chrono::steady_clock::now() >= deadline) return false;
  // A task may have fulfilled the condition of another one since the last step.
  if (std::ranges::any_of(frameAwaiters, [](const Awaiter* awaiter) { return awaiter && IsDue(*awaiter); }))
    return true;
  std::unique_lock lock(postMutex);
  return actionPosted.wait_until(lock, deadline, [this] { return !postedActions.empty(); });
}

void Scheduler::Post(std::function<void()> action) {
  {
    std::lock_guard lock(postMutex);
    postedActions.push_back(std::move(action));
  }
  actionPosted.notify_one();
}

void Scheduler::RunPostedActions() {
  std::vector<std::function<void()>> actions;
  {
    std::lock_guard lock(postMutex);
    actions.swap(postedActions);
  }
  for (const std::function<void()>& action : actions) action();
}

// --- Awaiters

Scheduler::Awaiter Scheduler::NextFrame() {
  constexpr double alwaysDue = -std::numeric_limits<double>::infinity();
  return {*this, frameAwaiters, alwaysDue};
}
Scheduler::Awaiter Scheduler::Delay(double seconds) {
  return {*this, frameAwaiters, now + seconds};
}
Scheduler::Awaiter Scheduler::EndOfFrame() {
  return {*this, endOfFrameAwaiters, /*dueTime=*/0};
}
Scheduler::Awaiter Scheduler::Until(const std::function<bool()>& condition) {
  return {*this, frameAwaiters, /*dueTime=*/0, condition};
}

bool Scheduler::IsDue(const Awaiter& awaiter) {
  return awaiter.condition ? awaiter.condition() : awaiter.dueTime <= awaiter.scheduler.now;
}

/// Resumes the suspended tasks for which `isDue` returns true, and removes their entries from the list.
void Scheduler::ResumeTasks(std::vector<Awaiter*>& awaiters, bool (*isDue)(const Awaiter&)) {
  // A resumed task may append new awaiters to the list. Leave those for the next frame.
  const std::size_t count = awaiters.size();
  for (std::size_t i = 0; i < count; ++i) {
    Awaiter* const awaiter = awaiters[i];
    // If a task is destroyed while it waits, `~Awaiter` sets its entry to null. Removing the entry there
    // would shift the indices of the others.
    if (!awaiter) continue;
    if (awaiter->task->isStopped || !isDue(*awaiter)) continue;
    awaiters[i] = nullptr;
    ResumeCoroutine(awaiter->coroutine, awaiter->task->shared_from_this());
  }
  std::erase(awaiters, nullptr);
}

Scheduler::Awaiter::~Awaiter() {
  std::replace(awaiters.begin(), awaiters.end(), this, static_cast<Awaiter*>(nullptr));
}

void Scheduler::Awaiter::await_suspend(std::coroutine_handle<> suspended) {
  coroutine = suspended;
  task = scheduler.runningTask;
  awaiters.push_back(this);
}

}  // namespace Plotvane
