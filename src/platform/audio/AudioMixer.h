#pragma once

#include <cstddef>
#include <memory>

#include "platform/audio/AudioClip.h"

namespace Plotvane {

class AudioSource;

/// Adds up what all sources play. A sound device or a recorder pulls the sum, from any thread;
/// everything else is called on the main thread.
class AudioMixer {
 public:
  static constexpr int DefaultSampleRate = 48000;

  explicit AudioMixer(int sampleRate = DefaultSampleRate);
  ~AudioMixer();
  AudioMixer(const AudioMixer&) = delete;
  AudioMixer& operator=(const AudioMixer&) = delete;

  int SampleRate() const { return sampleRate; }

  /// One level over all sources that follow it; 0 leaves them as they are.
  void SetMasterLevel(float decibels);

  /// Stops the clip and removes it from all sources, so that its file can be closed.
  void RemoveClip(const AudioClip& clip);

  /// Writes the next `frames` frames: left and right in turn, within -1..1.
  void Render(float* stereo, std::size_t frames);

 private:
  friend class AudioSource;
  struct State;

  int sampleRate;
  std::unique_ptr<State> state;
};

/// Plays one clip, looped or once, and any number of one-shots over it, all at one volume.
/// Starts, stops and volume changes are smoothed over a few milliseconds, so they never click.
class AudioSource {
 public:
  /// The mixer must outlive the source. Whoever answers for the whole volume of a source lets it stay out of
  /// the master level.
  explicit AudioSource(AudioMixer& mixer, bool followsMaster = true);
  ~AudioSource();
  AudioSource(const AudioSource&) = delete;
  AudioSource& operator=(const AudioSource&) = delete;

  /// Another clip (or none) ends the present one and starts from its beginning.
  void SetClip(AudioClip::Pointer clip);
  AudioClip::Pointer Clip() const;

  void SetLoop(bool loop);
  /// Clamped to 0..1.
  void SetVolume(float volume);

  /// Starts the clip at Position(); goes on unchanged when it already plays.
  void Play();
  /// Ends the clip and all one-shots; the clip goes back to its beginning.
  void Stop();
  /// True from Play() until the clip was stopped or ended by itself.
  bool IsPlaying() const;

  /// Holds everything where it is until resumed; what is started meanwhile waits too.
  void SetPaused(bool paused);

  /// Plays a clip once, over whatever sounds already.
  void PlayOnce(AudioClip::Pointer clip);

  /// Place in the clip in frames. Set while stopped, it is where Play() begins.
  std::int64_t Position() const;
  void SetPosition(std::int64_t frame);

 private:
  friend class AudioMixer;
  struct Channel;

  AudioMixer& mixer;
  std::unique_ptr<Channel> channel;
};

}  // namespace Plotvane
