#include "platform/tasks/Scheduler.h"

#include <algorithm>
#include <limits>

#include "base/Log.h"

namespace Plotvane {

struct Scheduler::Root : std::enable_shared_from_this<Root> {
  explicit Root(Task<> task) : task(std::move(task)) {}
  Task<> task;
  bool stopped = false;
  bool running = false;

  bool IsDone() const { return stopped || task.handle.done(); }
};

Scheduler::~Scheduler() {
  // Tasks may hold tasks' handles and posted actions anything: they go while the lists still stand.
  roots.clear();
  posted.clear();
}

void Scheduler::Handle::Stop() {
  const auto held = root.lock();
  if (!held) return;
  held->stopped = true;
  // A task that stops itself is still on the stack: the scheduler drops it at the next frame.
  if (!held->running && held->task.handle) std::exchange(held->task.handle, {}).destroy();
}

bool Scheduler::Handle::IsDone() const {
  const auto held = root.lock();
  return !held || held->IsDone();
}

Scheduler::Handle Scheduler::Start(Task<> task) {
  const auto root = std::make_shared<Root>(std::move(task));
  roots.push_back(root);
  Handle handle;
  handle.root = root;
  Run(root, root->task.handle);
  return handle;
}

void Scheduler::Run(std::shared_ptr<Root> root, std::coroutine_handle<> step) {
  Root* outer = std::exchange(active, root.get());
  root->running = true;
  step.resume();
  root->running = false;
  active = outer;
}

void Scheduler::Step(double frameTime) {
  now += frameTime;
  DropFinished();

  std::vector<std::function<void()>> actions;
  {
    std::lock_guard lock(postMutex);
    actions.swap(posted);
  }
  for (auto& action : actions) action();

  Resume(frameWaits, IsDue);
}

bool Scheduler::IsDue(const Wait& wait) {
  return wait.ready ? wait.ready() : wait.dueTime <= wait.scheduler.now;
}

bool Scheduler::AwaitWork(std::chrono::steady_clock::time_point until) {
  if (std::chrono::steady_clock::now() >= until) return false;
  // What one task has done may be what another waits for.
  if (std::ranges::any_of(frameWaits, [](const Wait* wait) { return wait && IsDue(*wait); })) return true;
  std::unique_lock lock(postMutex);
  return news.wait_until(lock, until, [this] { return !posted.empty(); });
}

void Scheduler::EndFrame() {
  Resume(endWaits, [](const Wait&) { return true; });
}

void Scheduler::Resume(std::vector<Wait*>& waiting, bool (*due)(const Wait&)) {
  // Waits that begin meanwhile stand behind this mark and have their turn in the next frame. A wait that goes
  // with its task leaves an empty place.
  const std::size_t count = waiting.size();
  for (std::size_t i = 0; i < count; ++i) {
    Wait* wait = waiting[i];
    if (!wait || wait->root->stopped || !due(*wait)) continue;
    waiting[i] = nullptr;
    Run(wait->root->shared_from_this(), wait->waiter);
  }
  std::erase(waiting, nullptr);
}

void Scheduler::DropFinished() {
  std::vector<std::shared_ptr<Root>> finished;
  std::erase_if(roots, [&](auto& root) {
    const bool done = root->IsDone();
    if (done) finished.push_back(root);
    return done;
  });
  for (auto& root : finished) {
    if (!root->task.handle || !root->task.handle.done() || !root->task.handle.promise().failure) continue;
    try {
      std::rethrow_exception(root->task.handle.promise().failure);
    } catch (const std::exception& failure) {
      Log::Error(std::string("A task failed: ") + failure.what());
    } catch (...) {
      Log::Error("A task failed");
    }
  }
}

Scheduler::Wait Scheduler::NextFrame() {
  return {*this, frameWaits, -std::numeric_limits<double>::infinity()};
}
Scheduler::Wait Scheduler::Seconds(double seconds) {
  return {*this, frameWaits, now + seconds};
}
Scheduler::Wait Scheduler::EndOfFrame() {
  return {*this, endWaits, 0};
}
Scheduler::Wait Scheduler::Until(const std::function<bool()>& ready) {
  return {*this, frameWaits, 0, ready};
}

void Scheduler::Post(std::function<void()> action) {
  {
    std::lock_guard lock(postMutex);
    posted.push_back(std::move(action));
  }
  news.notify_one();
}

Scheduler::Wait::~Wait() {
  std::replace(list.begin(), list.end(), this, static_cast<Wait*>(nullptr));
}

void Scheduler::Wait::await_suspend(std::coroutine_handle<> handle) {
  waiter = handle;
  root = scheduler.active;
  list.push_back(this);
}

}  // namespace Plotvane
