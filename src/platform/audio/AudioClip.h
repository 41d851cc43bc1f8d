#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

enum class AudioFormat { Wav = 0, Mp3 = 1, Aiff = 2, OggVorbis = 3 };

/// Reads the samples of a clip sequentially. Every playback has its own reader, so the same clip can play
/// several times at once.
class AudioReader {
 public:
  virtual ~AudioReader() = default;

  /// Writes up to `frames` interleaved frames to `samples` and returns how many were written: 0 at the end of
  /// the clip or if the rest of its data is corrupt.
  virtual std::size_t Read(float* samples, std::size_t frames) = 0;

  /// Returns false if the clip has no such frame or doesn't support seeking.
  virtual bool Seek(std::int64_t frame) = 0;
};

/// A sound that an `AudioSource` can play. Clips are immutable and can be shared.
class AudioClip {
 public:
  using Pointer = std::shared_ptr<const AudioClip>;

  virtual ~AudioClip() = default;
  AudioClip(const AudioClip&) = delete;
  AudioClip& operator=(const AudioClip&) = delete;

  /// Creates a clip that is decoded during playback, from the bytes of an encoded file. Returns null and sets
  /// `error` if the file can't be decoded.
  static Pointer CreateStreamed(Bytes bytes, AudioFormat format, std::string name, std::string& error);

  /// Creates a clip from the bytes of an encoded file. Decodes the file immediately or, if it is very long,
  /// during playback. Returns null and sets `error` if the file can't be decoded.
  static Pointer Decode(Bytes bytes, AudioFormat format, std::string name, std::string& error);

  /// Creates a clip from interleaved samples.
  static Pointer FromSamples(std::string name, int sampleRate, int channels, std::vector<float> samples);

  const std::string& Name() const { return name; }
  int SampleRate() const { return sampleRate; }
  int Channels() const { return channels; }
  /// A frame has one sample per channel.
  std::int64_t FrameCount() const { return frames; }
  float LengthInSeconds() const { return static_cast<float>(static_cast<double>(frames) / sampleRate); }

  /// Returns a new reader that starts at the first frame, or null if the data can't be opened again.
  virtual std::unique_ptr<AudioReader> Open() const = 0;

 protected:
  AudioClip(std::string name, int sampleRate, int channels, std::int64_t frames)
      : name(std::move(name)), sampleRate(sampleRate), channels(channels), frames(frames) {}

 private:
  std::string name;
  int sampleRate;
  int channels;
  std::int64_t frames;
};

}  // namespace Plotvane
