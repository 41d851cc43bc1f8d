#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "media/TextureStreamer.h"
#include "platform/audio/AudioMixer.h"
#include "platform/graphics/Graphics.h"
#include "platform/net/HttpClient.h"
#include "platform/tasks/Workers.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Limits the total memory of all objects of one kind. Thread-safe.
class MemoryBudget {
 public:
  explicit MemoryBudget(std::size_t bytes)
      : availableBytes(std::make_shared<std::atomic<std::int64_t>>(bytes)) {}

  /// The memory stays reserved until all copies of the pointer are destroyed.
  using Reservation = std::shared_ptr<const void>;
  /// Returns null if the reservation would exceed the budget.
  [[nodiscard]] Reservation TryReserve(std::size_t bytes) const;

 private:
  std::shared_ptr<std::atomic<std::int64_t>> availableBytes;
};

/// The services that image and sound loaders need. The application owns one object and passes it to each
/// loader: `requests.Request<TextureLoader>({path}, media)`.
class Media {
 public:
  /// If `graphics` is null, no images are loaded. If `http` is null, sounds with a full URL are loaded
  /// through `provider` like all other files.
  Media(ResourceProvider& provider, Scheduler& scheduler, Workers& workers, AudioMixer& mixer,
        Graphics* graphics, HttpClient* http = nullptr)
      : provider(provider),
        workers(workers),
        mixer(mixer),
        graphics(graphics),
        http(http),
        scheduler(scheduler) {}
  ~Media();
  Media(const Media&) = delete;
  Media& operator=(const Media&) = delete;

  ResourceProvider& provider;
  Workers& workers;
  AudioMixer& mixer;
  Graphics* graphics;
  HttpClient* http;

  /// Can be set to limit the size of textures. Called with the size of each loaded texture. If the hook
  /// reduces `width` or `height`, the texture is scaled down.
  std::function<void(const std::string& name, int& width, int& height)> sizeHook;

  TextureStreamer textureStreamer{*this};

  /// Limits the total memory of all images.
  MemoryBudget imageMemory{std::size_t{1} << 30};

  /// Processes the content of a file. The argument has no value if the file can't be read. Returns false if
  /// the content is unusable.
  using FileJob = std::function<bool(std::optional<Bytes>)>;
  /// Reads a file and calls `job` with its content on a worker thread. Then calls `onDone` on the main
  /// thread. If `job` returns false and the cached file is corrupt, the file is downloaded and passed to
  /// `job` again.
  void ProcessFile(ResourceProvider& fileProvider, const std::string& name, FileJob job,
                   std::function<void()> onDone);

  /// Queues work that must run on the main thread. It is spread over several frames to keep the frame rate
  /// steady.
  void QueueMainThreadWork(std::function<void()> work);

 private:
  class FileProcess;

  Task<> RunQueuedMainThreadWork();

  Scheduler& scheduler;
  std::deque<std::function<void()>> queuedWork;
  /// Runs while there is queued work.
  Scheduler::Handle queueTask;
};

}  // namespace Plotvane
