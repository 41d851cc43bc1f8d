#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "media/PictureSizes.h"
#include "platform/audio/AudioMixer.h"
#include "platform/graphics/Graphics.h"
#include "platform/net/HttpClient.h"
#include "platform/tasks/Workers.h"
#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Memory that is given out in shares. Any thread may take and return them.
class MemoryBudget {
 public:
  explicit MemoryBudget(std::size_t bytes) : left(std::make_shared<std::atomic<std::int64_t>>(bytes)) {}

  /// Null when there is not enough left. The share goes back with its last owner.
  std::shared_ptr<const void> Take(std::size_t bytes) const;

 private:
  std::shared_ptr<std::atomic<std::int64_t>> left;
};

/// What pictures and sounds are loaded with. The application owns one, and whoever asks for a picture or a
/// sound passes it on: `requests.Request<TextureLoader>({path}, media)`.
class Media {
 public:
  /// Without `graphics` pictures load as none, without `http` the provider fetches what is on the web.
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

  /// May lower the size of every picture by its name; without it pictures keep theirs.
  std::function<void(const std::string& name, int& width, int& height)> sizeHook;

  PictureSizes pictureSizes{*this};

  /// How much memory all pictures together may take.
  MemoryBudget pictureMemory{std::size_t{1} << 30};

  /// Whether it could use what it got.
  using FileJob = std::function<bool(std::optional<Bytes>)>;
  /// Hands the bytes of a file, or none, to `job` beside the main thread, where local files are read too, and
  /// runs `done` on the main thread afterwards. A job that was given a damaged copy gets the file once more.
  void WorkOnFile(ResourceProvider& from, const std::string& name, FileJob job, std::function<void()> done);

  /// Runs work that must be done on the main thread, as much as fits into a frame and the rest in later ones.
  void RunSoon(std::function<void()> work);

 private:
  static Task<> WorkOff(Media& media);

  Scheduler& scheduler;
  std::deque<std::function<void()>> waiting;
  Scheduler::Handle working;
};

}  // namespace Plotvane
