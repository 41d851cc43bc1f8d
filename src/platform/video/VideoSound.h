#pragma once

#include <atomic>
#include <filesystem>
#include <memory>

#include "platform/audio/AudioClip.h"

namespace Plotvane {

/// The audio of a video clip, decoded during playback. It never ends by itself: after the end of the file,
/// it's silent until the video starts again.
class VideoSound : public AudioClip {
 public:
  /// Returns null if the file has no audio. Decoding is canceled when `isCanceled` becomes true; the flag
  /// must outlive the sound.
  static std::shared_ptr<VideoSound> Open(const std::filesystem::path& file,
                                          const std::atomic<bool>& isCanceled);

  ~VideoSound() override;

  /// Returns the only reader, so this can be called only once.
  std::unique_ptr<AudioReader> Open() const override;

  // The following functions can be called from any thread.

  /// Sets the length of a loop iteration, after which the audio starts again.
  void SetLoopLength(double seconds) { sharedState->loopLength = seconds; }
  /// Seeks if the audio is out of sync with the video. `videoSeconds`: the time since the first video frame,
  /// including previous loop iterations.
  void SyncTo(double videoSeconds);
  void Seek(double videoSeconds) { sharedState->seekTarget = videoSeconds; }

 private:
  /// Data shared with the reader, which the mixer calls on another thread. All times are in seconds.
  struct SharedState {
    /// 0 until the length is known.
    std::atomic<double> loopLength = 0;
    std::atomic<double> position = 0;
    /// Negative if no seek is requested.
    std::atomic<double> seekTarget = -1;
  };
  class Reader;

  explicit VideoSound(std::unique_ptr<Reader> reader);

  std::shared_ptr<SharedState> sharedState;
  mutable std::unique_ptr<Reader> reader;
};

}  // namespace Plotvane
