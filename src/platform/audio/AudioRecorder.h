#pragma once

#include <filesystem>
#include <vector>

namespace Plotvane {

class AudioMixer;

/// Pulls a mixer in step with the frames of a program that runs without a sound device, and
/// keeps what it would have played.
class AudioRecorder {
 public:
  explicit AudioRecorder(AudioMixer& mixer) : mixer(mixer) {}

  /// Records the sound of one frame; parts of a sample carry over to the next.
  void Advance(double seconds);

  /// Forgets the recording so far.
  void Clear() { samples.clear(); }
  /// Left and right in turn.
  const std::vector<float>& Samples() const { return samples; }
  /// Writes the recording as a 16-bit WAV file.
  bool Save(const std::filesystem::path& file) const;

 private:
  AudioMixer& mixer;
  std::vector<float> samples;
  double due = 0;
};

}  // namespace Plotvane
