#pragma once

#include <filesystem>
#include <vector>

namespace Plotvane {

class AudioMixer;

/// Renders a mixer without a sound device, in step with the frames of the program, and stores the samples.
class AudioRecorder {
 public:
  explicit AudioRecorder(AudioMixer& mixer) : mixer(mixer) {}

  /// Records the sound of one frame of the program.
  void Advance(double seconds);

  /// Deletes what was recorded.
  void Clear() { samples.clear(); }
  /// Interleaved stereo samples.
  const std::vector<float>& Samples() const { return samples; }
  /// Writes the recording to a 16-bit WAV file. Returns false if that fails.
  bool Save(const std::filesystem::path& file) const;

 private:
  AudioMixer& mixer;
  std::vector<float> samples;
  /// Audio frames still to be rendered. The fractional part is carried over to the next call of `Advance`.
  double pendingFrames = 0;
};

}  // namespace Plotvane
