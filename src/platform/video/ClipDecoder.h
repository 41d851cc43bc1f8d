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

struct AVFrame;

namespace Plotvane {

class ClipSound;
class MediaStream;
class FrameConverter;

/// For the texture that shows a clip.
inline const TextureOptions VideoTextureOptions{.name = "video", .wrap = WrapMode::Clamp};

/// Opens a clip and decodes its images on a thread of its own. A few images are decoded ahead.
class ClipDecoder {
 public:
  ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop);
  ~ClipDecoder();
  ClipDecoder(const ClipDecoder&) = delete;
  ClipDecoder& operator=(const ClipDecoder&) = delete;

  /// Makes the thread end soon, without waiting for it. Afterwards, the decoder can only be closed.
  void Cancel();
  /// Waits until the thread has ended, and frees the images. That can take longer than a frame, so call it on
  /// a worker: destroying a closed decoder is fast.
  void Close();

  /// Whether the first image has been decoded, or an error has occurred.
  bool IsPrepared() const;
  void WaitUntilPrepared() const;

  // The following functions can be used when the clip is prepared. `Error` is empty if there was no error.
  const std::string& Error() const { return error; }
  /// A texture with the first video frame. Null if it couldn't be created on the decoder's thread.
  const TexturePtr& Texture() const { return texture; }
  /// Null for a clip without sound.
  const std::shared_ptr<ClipSound>& Sound() const { return sound; }

  /// Replaces `image` if another one is due at `time`, and returns whether it did. `time` is in seconds since
  /// the first image, including previous loops.
  ///
  /// If the image for this time isn't decoded yet, there are two possibilities. With `wait`, the function
  /// waits for it. Otherwise it sets `time` back to the end of the latest decoded image, so that the clip
  /// falls behind instead of skipping images.
  bool UpdateImage(double& time, bool wait, Image& image);
  /// Goes back to the first image, which is due at the time 0.
  void Restart();

 private:
  struct DecodedImage {
    Image image;
    /// In seconds since the first video frame, including previous loops.
    double start = 0, end = 0;
  };

  void Run();
  std::unique_ptr<MediaStream> OpenStreams();
  void DecodeUntilClosed(MediaStream& stream);
  bool DecodeNext(MediaStream& stream, FrameConverter& converter, DecodedImage& decoded);
  const AVFrame* NextFrame(MediaStream& stream);
  bool ShowDueImages(double time, Image& image);
  Image ReuseImage();

  /// Set by `Cancel`. Declared before the streams, which access it as long as they exist.
  std::atomic<bool> isClosing = false;
  const std::filesystem::path file;
  const bool loop;
  Graphics& graphics;
  std::string error;
  TexturePtr texture;
  std::shared_ptr<ClipSound> sound;

  /// Protects the following members, which both threads use.
  mutable std::mutex mutex;
  /// Notified when one of the members that `mutex` protects has changed.
  mutable std::condition_variable changed;
  std::deque<DecodedImage> decodedImages;
  /// Images that have been shown. Their memory is reused.
  std::vector<Image> usedImages;
  /// The time until which the last image is shown.
  double shownUntil = 0;
  bool isPrepared = false, hasEnded = false, shouldRestart = false;

  // Only used by the decoder's thread: the start of the current repetition of a loop, and the end of its
  // latest image.
  double loopStart = 0, loopEnd = 0;
  /// How much later than the sound the first image starts in the file. 0 if the file intends this delay: only
  /// delays that the encoder adds are removed.
  double encoderDelay = 0;
  std::thread thread;
};

}  // namespace Plotvane
