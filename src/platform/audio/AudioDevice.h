#pragma once

#include <cstdint>
#include <future>

namespace Plotvane {

class AudioMixer;

/// The machine's loudspeakers: pulls a mixer for as long as it lives. Without a sound card the
/// mixer is still pulled in real time, unheard, so that sounds end when they should.
class AudioDevice {
 public:
  /// It opens beside the caller, which takes a while on machines without a sound card.
  explicit AudioDevice(AudioMixer& mixer);
  ~AudioDevice();
  AudioDevice(const AudioDevice&) = delete;
  AudioDevice& operator=(const AudioDevice&) = delete;

  /// False when nobody can hear the mixer.
  bool IsAudible() const;

  /// While the program is in the background.
  void SetPaused(bool paused);

 private:
  /// 0 for none.
  std::shared_future<std::uint32_t> device;
};

}  // namespace Plotvane
