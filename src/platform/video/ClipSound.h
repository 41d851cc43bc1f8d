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
  /// From now on the sound begins again whenever so many seconds have passed.
  void SetRoundLength(double seconds) { link->roundLength = seconds; }
  /// Told where the pictures are, in seconds since the beginning, all rounds included. When the sound has
  /// lost them it jumps there.
  void Follow(double pictureTime);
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
