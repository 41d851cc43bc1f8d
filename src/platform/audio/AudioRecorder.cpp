/*
 * Renders a mixer's output on demand into one growing buffer of interleaved stereo samples, which
 * can then be written out as a WAV file.
 */
#include "platform/audio/AudioRecorder.h"

#include <sndfile.h>

#include "platform/audio/AudioMixer.h"

namespace Plotvane {

/// Renders the audio for the elapsed time and appends it to the recording.
void AudioRecorder::Record(double seconds) {
  // At 48000 Hz, 0.0104 s adds 499.2 frames: 499 are rendered and 0.2 waits for the next call.
  pendingFrames += seconds * mixer.SampleRate();
  if (pendingFrames < 1) return;
  const auto frames = static_cast<std::size_t>(pendingFrames);
  pendingFrames -= static_cast<double>(frames);
  const std::size_t previousSize = samples.size();
  samples.resize(previousSize + 2 * frames);
  mixer.Render(samples.data() + previousSize, frames);
}

bool AudioRecorder::Save(const std::filesystem::path& path) const {
  SF_INFO info{};
  info.samplerate = mixer.SampleRate();
  info.channels = 2;
  info.format = SF_FORMAT_WAV | SF_FORMAT_PCM_16;
  SNDFILE* file = sf_open(path.c_str(), SFM_WRITE, &info);
  if (!file) return false;
  const auto count = static_cast<sf_count_t>(samples.size());
  // `sf_write_float` counts single samples, not stereo frames.
  const bool isComplete = sf_write_float(file, samples.data(), count) == count;
  return sf_close(file) == 0 && isComplete;
}

}  // namespace Plotvane
