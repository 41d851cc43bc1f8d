#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "platform/tasks/Scheduler.h"

namespace Plotvane {

/// A thread pool for work that would delay a frame, such as decoding and hashing. Results are delivered on
/// the main thread at the start of a frame.
///
/// The threads have normal priority, because the player waits for their results. With a lower priority,
/// rendering the previous scene would starve them on a slow CPU.
class Workers {
 public:
  /// `threadCount`: if 0, it depends on the number of CPU cores.
  explicit Workers(Scheduler& scheduler, int threadCount = 0);
  /// Waits for running jobs and drops those that haven't started.
  ~Workers();
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  /// Runs `job` on a worker thread, then `onDone` on the main thread. The job must own everything it uses.
  /// `onDone` is also called if the job has no result because it threw an exception.
  void Run(std::function<void()> job, std::function<void()> onDone);

 private:
  struct Job {
    std::function<void()> work;
    std::function<void()> onDone;
  };

  void RunJobs();
  std::optional<Job> WaitForJob();

  Scheduler& scheduler;
  std::mutex mutex;
  std::condition_variable jobsChanged;
  std::deque<Job> jobs;
  bool isClosing = false;
  std::vector<std::thread> threads;
};

}  // namespace Plotvane
