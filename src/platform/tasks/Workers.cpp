#include "platform/tasks/Workers.h"

#include <algorithm>
#include <utility>

#include "base/Log.h"

namespace Plotvane {

Workers::Workers(Scheduler& scheduler, int count) : scheduler(scheduler) {
  // One core stays free for the frame. More threads would save little time, and each holds a picture.
  if (count <= 0) count = std::clamp(static_cast<int>(std::thread::hardware_concurrency()) - 1, 1, 4);
  for (int i = 0; i < count; ++i) threads.emplace_back([this] { Work(); });
}

Workers::~Workers() {
  {
    std::lock_guard lock(mutex);
    closing = true;
  }
  wake.notify_all();
  for (std::thread& thread : threads) thread.join();
}

void Workers::Run(std::function<void()> job, std::function<void()> done) {
  {
    std::lock_guard lock(mutex);
    jobs.emplace_back(std::move(job), std::move(done));
  }
  wake.notify_one();
}

void Workers::Work() {
  while (true) {
    std::unique_lock lock(mutex);
    wake.wait(lock, [this] { return closing || !jobs.empty(); });
    if (closing) return;
    auto [job, done] = std::move(jobs.front());
    jobs.pop_front();
    lock.unlock();
    // What the job held is let go first: the last owner of a result is on the main thread then.
    try {
      std::exchange(job, nullptr)();
    } catch (const std::exception& failure) {
      Log::Error(std::string("Work beside the frames failed: ") + failure.what());
    }
    scheduler.Post(std::move(done));
  }
}

}  // namespace Plotvane
