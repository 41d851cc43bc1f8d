#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "platform/graphics/Graphics.h"

struct AVFrame;

namespace Plotvane {

class VideoSound;
class MediaStream;
class FrameConverter;

/// Options for the texture that shows a clip.
inline const TextureOptions VideoTextureOptions{.name = "video", .wrap = WrapMode::Clamp};

/// Opens a clip and decodes its video frames on a separate thread, a few frames ahead of playback.
class ClipDecoder {
 public:
  ClipDecoder(Graphics& graphics, std::filesystem::path file, bool loop);
  ~ClipDecoder();
  ClipDecoder(const ClipDecoder&) = delete;
  ClipDecoder& operator=(const ClipDecoder&) = delete;

  /// Tells the thread to stop, without waiting for it. Afterwards, the decoder can only be closed.
  void Cancel();
  /// Joins the thread and frees the decoded frames. That's too slow for the main thread, so call it on a
  /// worker. Destroying a closed decoder is fast.
  void Close();

  /// Whether the first frame has been decoded, or an error has occurred.
  bool IsPrepared() const;
  void WaitUntilPrepared() const;

  // `Error`, `Texture` and `Sound` may be called only after `IsPrepared` has returned true.

  /// Why the clip can't be played. Empty if there was no error.
  const std::string& Error() const { return error; }
  /// A texture with the first video frame. Null if it couldn't be created on the decoder's thread.
  const TexturePtr& Texture() const { return texture; }
  /// Null for a clip without sound.
  const std::shared_ptr<VideoSound>& Sound() const { return sound; }

  // `playbackSeconds`: the time since the first frame, including previous loop iterations.

  /// Returns `playbackSeconds`, or the end of the latest decoded frame if decoding is too slow.
  double ClampToDecodedTime(double playbackSeconds) const;
  /// If a new frame is due at `playbackSeconds`, moves it to `frame` and returns true.
  bool ReplaceFrameIfDue(double playbackSeconds, Image& frame);
  /// Like `ReplaceFrameIfDue`, but if decoding is too slow, waits for the frame.
  bool WaitForFrame(double playbackSeconds, Image& frame);
  /// Seeks to the first frame, which is due at time 0.
  void Restart();

 private:
  struct DecodedFrame {
    Image image;
    /// In seconds since the first video frame, including previous loop iterations.
    double start = 0, end = 0;
  };

  void Run();
  void DecodeUntilClosed(MediaStream& stream);
  void WaitUntilFrameIsNeeded();
  std::optional<DecodedFrame> DecodeNextFrame(MediaStream& stream, FrameConverter& converter);
  const AVFrame* ReadNextFrame(MediaStream& stream);
  double ToPlaybackTime(double timestampInFile);
  /// Whether the next frame is the first one of a loop iteration.
  bool IsAtLoopStart() const { return latestFrameEnd <= loopStart; }
  void CreateTexture(const Image& firstFrame);
  void AddFrame(DecodedFrame decoded);
  void MarkAsEnded();
  bool PopLatestDueFrame(double playbackSeconds, Image& frame);
  Image PopReusableImage();

  /// Set by `Cancel`. Declared before the streams, which read it until they are destroyed.
  std::atomic<bool> isClosing = false;
  const std::filesystem::path file;
  const bool loop;
  Graphics& graphics;
  std::string error;
  TexturePtr texture;
  std::shared_ptr<VideoSound> sound;

  /// Protects the following members, which both threads use.
  mutable std::mutex mutex;
  /// Notified when one of the following members has changed.
  mutable std::condition_variable stateChanged;
  std::deque<DecodedFrame> decodedFrames;
  /// Images that aren't needed any more. Their memory is reused.
  std::vector<Image> reusableImages;
  /// The playback time at which the current frame ends, in seconds.
  double shownUntil = 0;
  bool isPrepared = false, hasEnded = false;
  /// Whether `Restart` was called and the decoder's thread hasn't reacted yet.
  std::atomic<bool> shouldRestart = false;

  // Only used by the decoder's thread: the start of the current loop iteration, and the end of its latest
  // frame.
  double loopStart = 0, latestFrameEnd = 0;
  /// The time that the encoder has added to all timestamps of the video, in seconds.
  double timestampOffset = 0;
  std::thread thread;
};

}  // namespace Plotvane
