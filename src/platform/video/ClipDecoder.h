#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/graphics/Graphics.h"

namespace Plotvane {

class ClipSound;
class MediaStream;
class FrameConverter;

/// For the texture that shows a clip.
inline const TextureOptions VideoTextureOptions{.name = "video", .wrap = WrapMode::Clamp};

/// Opens a clip and decodes its pictures on a thread of its own, a few ahead of the one that is shown.
class ClipDecoder {
 public:
  ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop);
  ~ClipDecoder();
  ClipDecoder(const ClipDecoder&) = delete;
  ClipDecoder& operator=(const ClipDecoder&) = delete;

  /// Whether the first picture is there, or it is known that none will come.
  bool IsPrepared() const;
  void WaitUntilPrepared() const;
  // Valid once prepared.
  /// Why there is no picture.
  const std::string& Error() const { return error; }
  /// The first picture, if a texture could be made of it beside the main thread.
  const TexturePtr& Texture() const { return texture; }
  /// Null for a silent clip.
  const std::shared_ptr<ClipSound>& Sound() const { return sound; }

  /// Replaces `shown` when another picture is due at `time`, which counts seconds since the beginning, all
  /// rounds of a loop included. What isn't decoded yet is waited for with `wait`; else `time` is set back to
  /// where the latest picture ends, and the clip goes on from there.
  bool Take(double& time, bool wait, Image& shown);
  /// Goes back to the beginning, and so does its time.
  void Restart();

 private:
  struct Picture {
    double time = 0;
    double end = 0;
    Image image;
  };

  void Work();
  std::unique_ptr<MediaStream> Open();
  bool Decode(MediaStream& stream, FrameConverter& converter, Picture& picture);

  /// Outlives the streams, which look at it.
  std::atomic<bool> closing = false;
  const std::filesystem::path file;
  const bool loop;
  Graphics& graphics;
  std::string error;
  TexturePtr texture;
  std::shared_ptr<ClipSound> sound;

  mutable std::mutex mutex;
  mutable std::condition_variable changed;
  std::deque<Picture> ready;
  std::vector<Image> spare;
  double shownUntil = 0;
  bool prepared = false, ended = false, restarted = false;

  // The thread's own: when the present round of the loop began, and where its latest picture ends.
  double roundStart = 0, roundEnd = 0;
  /// What doesn't count of the time before the first picture of the file.
  double lead = 0;
  std::thread thread;
};

}  // namespace Plotvane
