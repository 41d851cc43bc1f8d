#include "media/Media.h"

#include <chrono>

#include "platform/files/Files.h"

namespace Plotvane {

MemoryBudget::Reservation MemoryBudget::TryReserve(std::size_t bytes) const {
  const auto size = static_cast<std::int64_t>(bytes);
  const std::int64_t remainingBytes = *availableBytes -= size;
  if (remainingBytes < 0) {
    *availableBytes += size;
    return nullptr;
  }
  const auto release = [availableBytes = availableBytes, size](const void*) { *availableBytes += size; };
  // Only the deleter matters: the pointer is never dereferenced, but must not be null.
  return Reservation(this, release);
}

/// A running call of `Media::ProcessFile`. The callbacks of its steps share the ownership of this object.
class Media::FileProcess : public std::enable_shared_from_this<FileProcess> {
 public:
  FileProcess(Workers& workers, ResourceProvider& provider, std::string name, FileJob job,
              std::function<void()> onDone)
      : workers(workers),
        provider(provider),
        name(std::move(name)),
        job(std::move(job)),
        onDone(std::move(onDone)) {}

  /// Passes the content of the file to `job` on a worker thread. Local files are also read on that thread.
  void Start() {
    const std::string path = provider.TryGetPath(name).value_or("");
    const bool isLocalFile = !path.empty() && !IsWebAddress(path);
    if (isLocalFile) {
      // Reading a large file on the main thread would delay a frame.
      workers.Run([self = shared_from_this(), path] { self->RunJob(Files::Read(path)); },
                  [self = shared_from_this()] { self->FinishOrRetry(); });
      return;
    }
    provider.LoadData(name, [self = shared_from_this()](std::optional<Bytes> file) {
      self->RunJobOnWorker(std::move(file), [self] { self->FinishOrRetry(); });
    });
  }

 private:
  void RunJobOnWorker(std::optional<Bytes> file, std::function<void()> onFinished) {
    // A `std::function` must be copyable: share the bytes instead of copying them.
    const auto bytes = std::make_shared<std::optional<Bytes>>(std::move(file));
    workers.Run([self = shared_from_this(), bytes] { self->RunJob(std::move(*bytes)); },
                std::move(onFinished));
  }

  /// Called on a worker thread.
  void RunJob(std::optional<Bytes> file) {
    const bool isFileFound = file.has_value();
    const bool isFileUsable = job(std::move(file));
    mayBeCorrupt = isFileFound && !isFileUsable;
  }

  /// Called on the main thread. If the job has rejected the file, downloads it again and retries the job.
  void FinishOrRetry() {
    if (!mayBeCorrupt) return onDone();
    provider.ReloadData(name, [self = shared_from_this()](std::optional<Bytes> file) {
      if (!file) return self->onDone();
      self->RunJobOnWorker(std::move(file), [self] { self->onDone(); });
    });
  }

  Workers& workers;
  ResourceProvider& provider;
  const std::string name;
  const FileJob job;
  const std::function<void()> onDone;
  /// Whether the job has rejected the file. Written on the worker thread; the main thread reads it when the
  /// job has finished.
  bool mayBeCorrupt = false;
};

Media::~Media() {
  queueTask.Stop();
}

void Media::ProcessFile(ResourceProvider& fileProvider, const std::string& name, FileJob job,
                        std::function<void()> onDone) {
  std::make_shared<FileProcess>(workers, fileProvider, name, std::move(job), std::move(onDone))->Start();
}

void Media::QueueMainThreadWork(std::function<void()> work) {
  queuedWork.push_back(std::move(work));
  if (queueTask.IsDone()) queueTask = scheduler.Start(RunQueuedMainThreadWork());
}

/// Calls the queued functions on the main thread. Stops after 12 ms in each frame and continues in the next
/// one, so that the frame rate stays steady.
Task<> Media::RunQueuedMainThreadWork() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds MaxTimePerFrame{12};
  while (!queuedWork.empty()) {
    co_await scheduler.NextFrame();
    const auto start = Clock::now();
    while (!queuedWork.empty() && Clock::now() - start < MaxTimePerFrame) {
      const auto work = std::move(queuedWork.front());
      queuedWork.pop_front();
      work();
    }
  }
}

}  // namespace Plotvane
