#pragma once

#include <atomic>
#include <filesystem>
#include <memory>

#include "platform/audio/AudioClip.h"

namespace Plotvane {

/// What sounds with the pictures of a clip, decoded while it plays. It never ends by itself: behind its last
/// sound it is silent until the pictures begin again.
class ClipSound : public AudioClip {
 public:
  /// Null for a silent clip.
  static std::shared_ptr<ClipSound> Open(const std::filesystem::path& file,
                                         const std::atomic<bool>& cancelled);

  ~ClipSound() override;

  /// Can be opened once.
  std::unique_ptr<AudioReader> Open() const override;

  // From any thread:
  /// From now on, the sound starts again whenever this time has passed.
  void SetLoopLength(double seconds) { link->roundLength = seconds; }
  /// Reports the position of the images, in seconds since the start of the first loop. The sound jumps there
  /// if it's out of sync.
  void SyncTo(double pictureTime);
  void JumpTo(double time) { link->jump = time; }

 private:
  struct Link {
    std::atomic<double> roundLength = 0, place = 0, jump = -1;
  };
  class Reader;

  explicit ClipSound(std::unique_ptr<Reader> reader);

  std::shared_ptr<Link> link;
  mutable std::unique_ptr<Reader> reader;
};

}  // namespace Plotvane
