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
  // call it.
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
  Run(started, started->task.handle);
  return handle;
}

/// Resumes a coroutine of the task. Returns when the task suspends or finishes.
void Scheduler::Run(std::shared_ptr<StartedTask> task, std::coroutine_handle<> coroutine) {
  // Calls can be nested: a running task may start another one.
  StartedTask* const outerTask = runningTask;
  runningTask = task.get();
  task->isRunning = true;
  coroutine.resume();
  task->isRunning = false;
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
  ResumeTasks(frameWaits, IsDue);
}

void Scheduler::EndFrame() {
  ResumeTasks(endOfFrameWaits, [](const Wait&) { return true; });
}

/// Blocks until an action is posted or a task can resume. Returns false if the deadline passes first.
bool Scheduler::AwaitWork(std::chrono::steady_clock::time_point deadline) {
  if (std::chrono::steady_clock::now() >= deadline) return false;
  // A task may have fulfilled the condition of another one since the last step.
  if (std::ranges::any_of(frameWaits, [](const Wait* wait) { return wait && IsDue(*wait); })) return true;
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

// --- Waits

Scheduler::Wait Scheduler::NextFrame() {
  constexpr double alwaysDue = -std::numeric_limits<double>::infinity();
  return {*this, frameWaits, alwaysDue};
}
Scheduler::Wait Scheduler::Delay(double seconds) {
  return {*this, frameWaits, now + seconds};
}
Scheduler::Wait Scheduler::EndOfFrame() {
  return {*this, endOfFrameWaits, /*dueTime=*/0};
}
Scheduler::Wait Scheduler::Until(const std::function<bool()>& condition) {
  return {*this, frameWaits, /*dueTime=*/0, condition};
}

bool Scheduler::IsDue(const Wait& wait) {
  return wait.condition ? wait.condition() : wait.dueTime <= wait.scheduler.now;
}

/// Resumes the suspended tasks for which `isDue` returns true, and removes their entries from the list.
void Scheduler::ResumeTasks(std::vector<Wait*>& waits, bool (*isDue)(const Wait&)) {
  // Ignore the waits that resumed tasks append to the list: they are for the next frame.
  const std::size_t count = waits.size();
  for (std::size_t i = 0; i < count; ++i) {
    Wait* const wait = waits[i];
    // If a task is destroyed while it waits, `~Wait` sets its entry to null. Removing the entry there would
    // shift the indices of the others.
    if (!wait) continue;
    if (wait->task->isStopped || !isDue(*wait)) continue;
    waits[i] = nullptr;
    Run(wait->task->shared_from_this(), wait->coroutine);
  }
  std::erase(waits, nullptr);
}

Scheduler::Wait::~Wait() {
  std::replace(waits.begin(), waits.end(), this, static_cast<Wait*>(nullptr));
}

void Scheduler::Wait::await_suspend(std::coroutine_handle<> suspended) {
  coroutine = suspended;
  task = scheduler.runningTask;
  waits.push_back(this);
}

}  // namespace Plotvane
