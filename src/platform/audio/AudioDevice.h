#pragma once

#include <cstdint>
#include <memory>

namespace Plotvane {

class AudioMixer;

/// The machine's loudspeakers: pulls a mixer for as long as it lives. Without a sound card the
/// mixer is still pulled in real time, unheard, so that sounds end when they should.
class AudioDevice {
 public:
  explicit AudioDevice(AudioMixer& mixer);
  ~AudioDevice();
  AudioDevice(const AudioDevice&) = delete;
  AudioDevice& operator=(const AudioDevice&) = delete;

  /// False when nobody can hear the mixer.
  bool IsAudible() const { return audible; }

  /// While the program is in the background.
  void SetPaused(bool paused);

 private:
  std::uint32_t device = 0;
  bool audible = false;
};

}  // namespace Plotvane
