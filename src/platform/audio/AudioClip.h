#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane {

/// Container of an encoded sound.
enum class AudioFormat { Wav = 0, Mp3 = 1, Aiff = 2, OggVorbis = 3 };

/// Reads the samples of one clip in order. Each voice has a reader of its own,
/// so one clip can sound several times at different places.
class AudioReader {
 public:
  virtual ~AudioReader() = default;

  /// Fills `samples` with up to `frames` interleaved frames and returns their number;
  /// 0 at the end of the clip or where its data is damaged.
  virtual std::size_t Read(float* samples, std::size_t frames) = 0;

  virtual bool Seek(std::int64_t frame) = 0;
};

/// A sound that sources can play. Clips never change, so any number of voices may share one.
class AudioClip {
 public:
  using Pointer = std::shared_ptr<const AudioClip>;

  virtual ~AudioClip() = default;
  AudioClip(const AudioClip&) = delete;
  AudioClip& operator=(const AudioClip&) = delete;

  /// Opens an encoded file that is decoded while it plays. The file stays open as long as
  /// the clip lives. Null when it cannot be read; `error` then says why.
  static Pointer Stream(const std::filesystem::path& file, AudioFormat format, std::string name,
                        std::string& error);

  /// The same from bytes in memory, which the clip keeps.
  static Pointer Stream(Bytes bytes, AudioFormat format, std::string name, std::string& error);

  /// Decodes all samples now.
  static Pointer Decode(Bytes bytes, AudioFormat format, std::string name, std::string& error);

  /// A clip of given interleaved samples.
  static Pointer FromSamples(std::string name, int sampleRate, int channels, std::vector<float> samples);

  const std::string& Name() const { return name; }
  int SampleRate() const { return sampleRate; }
  int Channels() const { return channels; }
  /// Length in frames (one sample per channel).
  std::int64_t Frames() const { return frames; }
  /// Length in seconds.
  float Length() const { return static_cast<float>(static_cast<double>(frames) / sampleRate); }

  /// A new reader at the first frame, or null when the data cannot be opened again.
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
