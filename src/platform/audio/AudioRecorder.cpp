#include "platform/audio/AudioRecorder.h"

#include <sndfile.h>

#include "platform/audio/AudioMixer.h"

namespace Plotvane {

void AudioRecorder::Advance(double seconds) {
  due += seconds * mixer.SampleRate();
  if (due < 1) return;
  const auto frames = static_cast<std::size_t>(due);
  due -= static_cast<double>(frames);
  samples.resize(samples.size() + 2 * frames);
  mixer.Render(samples.data() + samples.size() - 2 * frames, frames);
}

bool AudioRecorder::Save(const std::filesystem::path& path) const {
  SF_INFO info{};
  info.samplerate = mixer.SampleRate();
  info.channels = 2;
  info.format = SF_FORMAT_WAV | SF_FORMAT_PCM_16;
  SNDFILE* file = sf_open(path.c_str(), SFM_WRITE, &info);
  if (!file) return false;
  const auto count = static_cast<sf_count_t>(samples.size());
  const bool written = sf_write_float(file, samples.data(), count) == count;
  return sf_close(file) == 0 && written;
}

}  // namespace Plotvane
