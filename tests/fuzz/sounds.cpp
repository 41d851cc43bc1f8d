#include <array>

#include "media/AudioClipLoader.h"

using namespace Plotvane;

/// The Ogg library leaks a few bytes for each corrupt file.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libvorbis\nleak:libsndfile\n";
}

/// Checks that every sound that can be opened can also be decoded, from any position.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const ByteView file(data, size);
  const AudioFormat format = AudioClipLoader::DetectFormat(file);
  std::string error;
  AudioClip::Decode(Bytes(data, data + size), format, "", error);
  const auto clip = AudioClip::CreateStreamed(Bytes(data, data + size), format, "", error);
  if (!clip) return 0;
  const auto reader = clip->Open();
  if (!reader) return 0;
  std::array<float, 4096> samples;
  const std::size_t frames = samples.size() / static_cast<std::size_t>(clip->Channels());
  for (const std::int64_t position : {std::int64_t{0}, clip->FrameCount() / 2, clip->FrameCount()}) {
    reader->Seek(position);
    reader->Read(samples.data(), frames);
  }
  return 0;
}
