#pragma once

#include <filesystem>
#include <vector>

namespace Plotvane {

class AudioMixer;

/// Records the output of a mixer without a sound device, in sync with the application's frames.
class AudioRecorder {
 public:
  explicit AudioRecorder(AudioMixer& mixer) : mixer(mixer) {}

  /// Records the next `seconds` of audio.
  void Record(double seconds);

  /// Deletes the recording.
  void Clear() { samples.clear(); }
  /// Returns the recording as interleaved stereo samples.
  const std::vector<float>& Samples() const { return samples; }
  /// Writes the recording to a 16-bit WAV file. Returns false if that fails.
  bool Save(const std::filesystem::path& file) const;

 private:
  AudioMixer& mixer;
  std::vector<float> samples;
  /// Audio frames still to be rendered. The fractional part is carried over to the next call of `Record`.
  double pendingFrames = 0;
};

}  // namespace Plotvane
