#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// Threads for work that would hold up a frame: decoding, hashing. Results come back to the main thread at
/// the start of a frame. They stand back for nobody: the reader waits for them, and frames of the old place
/// would take all that a weak machine has.
class Workers {
 public:
  explicit Workers(Scheduler& scheduler, int threads = 0);
  /// Waits for the jobs that run; those that did not begin are dropped.
  ~Workers();
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  /// `job` runs on some thread and must own all it touches, then `done` on the main thread, also after a job
  /// that threw, as for want of memory: it has left no result then.
  void Run(std::function<void()> job, std::function<void()> done);

 private:
  void Work();

  Scheduler& scheduler;
  std::mutex mutex;
  std::condition_variable wake;
  std::deque<std::pair<std::function<void()>, std::function<void()>>> jobs;
  bool closing = false;
  std::vector<std::thread> threads;
};

}  // namespace Plotvane
