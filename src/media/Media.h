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

/// A limit for the memory of all objects of a kind. Thread-safe.
class MemoryBudget {
 public:
  explicit MemoryBudget(std::size_t bytes)
      : availableBytes(std::make_shared<std::atomic<std::int64_t>>(bytes)) {}

  /// Returns null if too little memory is left. Otherwise the memory stays reserved as long as the result has
  /// an owner.
  std::shared_ptr<const void> Reserve(std::size_t bytes) const;

 private:
  std::shared_ptr<std::atomic<std::int64_t>> availableBytes;
};

/// Everything that loaders of images and sounds need. The application owns one object and passes it to each
/// loader: `requests.Request<TextureLoader>({path}, media)`.
class Media {
 public:
  /// Without `graphics`, all images load as null. Without `http`, the provider also downloads sounds with a
  /// full URL.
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

  /// Can reduce the size of each texture, depending on the image's name. May be empty.
  std::function<void(const std::string& name, int& width, int& height)> sizeHook;

  TextureStreamer textureStreamer{*this};

  /// Limits the memory of all images together.
  MemoryBudget imageMemory{std::size_t{1} << 30};

  /// Returns false if it can't use the bytes.
  using FileJob = std::function<bool(std::optional<Bytes>)>;
  /// Reads a file and passes its bytes, if any, to `job` on a worker thread. Then calls `done` on the main
  /// thread. If `job` can't use the bytes and the cached file is damaged, the file is downloaded and passed
  /// to `job` again.
  void ProcessFile(ResourceProvider& from, const std::string& name, FileJob job, std::function<void()> done);

  /// Queues work that must run on the main thread. Each frame runs as much of it as fits.
  void QueueMainThreadWork(std::function<void()> work);

 private:
  class FileProcess;

  Task<> RunQueuedWork();

  Scheduler& scheduler;
  std::deque<std::function<void()>> queuedWork;
  /// Runs while there is queued work.
  Scheduler::Handle queueTask;
};

}  // namespace Plotvane
