#pragma once

#include <cstddef>
#include <memory>

#include "platform/audio/AudioClip.h"

namespace Plotvane {

class AudioSource;

/// Mixes the output of all `AudioSource`s. `Render` may be called from any thread, for example by a sound
/// device; everything else must be called on the main thread.
class AudioMixer {
 public:
  static constexpr int DefaultSampleRate = 48000;

  explicit AudioMixer(int sampleRate = DefaultSampleRate);
  ~AudioMixer();
  AudioMixer(const AudioMixer&) = delete;
  AudioMixer& operator=(const AudioMixer&) = delete;

  int SampleRate() const { return sampleRate; }

  /// Scales the volume of all sources that use the master volume. 0 dB leaves it unchanged.
  void SetMasterVolume(float decibels);

  /// Stops all playbacks of the clip and removes it from its sources, so that it can be destroyed.
  void RemoveClip(const AudioClip& clip);

  /// Writes the next `frames` stereo frames, with interleaved samples from -1 to 1.
  void Render(float* stereo, std::size_t frames);

 private:
  friend class AudioSource;
  struct State;

  int sampleRate;
  std::unique_ptr<State> state;
};

/// Plays one clip, which can loop, and any number of one-shots at the same time. They all share one volume.
/// Starting, stopping and volume changes are smoothed over a few milliseconds: abrupt changes would be heard
/// as clicks.
class AudioSource {
 public:
  /// The mixer must outlive the source. With `usesMasterVolume` = false, the mixer's master volume doesn't
  /// affect the source.
  explicit AudioSource(AudioMixer& mixer, bool usesMasterVolume = true);
  ~AudioSource();
  AudioSource(const AudioSource&) = delete;
  AudioSource& operator=(const AudioSource&) = delete;

  /// Stops the current clip and replaces it. The new clip, which may be null, doesn't start by itself.
  void SetClip(AudioClip::Pointer clip);
  AudioClip::Pointer Clip() const;

  void SetLoop(bool loop);
  /// `volume`: from 0 to 1. Other values are clamped.
  void SetVolume(float volume);

  /// Starts the clip at `PositionInFrames`. Does nothing if it's already playing.
  void Play();
  /// Stops the clip and all one-shots, and resets the position to the start of the clip.
  void Stop();
  /// Whether the clip has been started and has neither ended nor been stopped. Also true while paused.
  bool IsPlaying() const;

  /// Pauses the clip and all one-shots. Sounds that are started during the pause begin after it.
  void SetPaused(bool paused);

  /// Plays a clip once, in addition to everything that is already playing.
  void PlayOnce(AudioClip::Pointer clip);

  /// Position in the clip, in frames.
  std::int64_t PositionInFrames() const;
  /// Seeks to a frame of the clip. If the clip isn't playing, the next `Play` starts there.
  void SetPosition(std::int64_t frame);

 private:
  friend class AudioMixer;
  struct Channel;

  AudioMixer& mixer;
  std::unique_ptr<Channel> channel;
};

}  // namespace Plotvane
