#include "platform/audio/AudioMixer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <exception>
#include <mutex>
#include <span>
#include <vector>

namespace Plotvane {
namespace {

/// The mixer works in blocks of this many frames.
constexpr std::size_t BlockFrames = 512;
/// Length of the fades that prevent clicks when a sound starts or stops. Longer ones would soften drum beats.
constexpr float FadeSeconds = 0.004f;
/// Length of a volume change. Callers fade a sound by setting a new volume in every display frame. Changing
/// the volume gradually smooths these steps.
constexpr float VolumeRampSeconds = 0.03f;

/// A gain that moves linearly to its target, one step per audio frame.
class Ramp {
 public:
  explicit Ramp(float value) : value(value), target(value) {}
  void MoveTo(float newTarget, int frames) {
    if (newTarget == target) return;
    target = newTarget;
    framesLeft = frames;
    step = (target - value) / static_cast<float>(frames);
  }
  void JumpTo(float newValue) {
    value = target = newValue;
    framesLeft = 0;
  }
  /// Advances by one audio frame and returns the new value.
  float Next() {
    if (framesLeft == 0) return value;
    --framesLeft;
    value = framesLeft == 0 ? target : value + step;
    return value;
  }
  float Value() const { return value; }

 private:
  float value, target, step = 0;
  int framesLeft = 0;
};

/// One stereo frame.
struct Frame {
  float left = 0, right = 0;
};

/// Catmull-Rom interpolation between b and c, with `t` from 0 to 1. `a` and `d` are their neighbors.
float Interpolate(float a, float b, float c, float d, float t) {
  return b + 0.5f * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

/// One playback of a clip. Converts the clip's sample rate to that of the mixer by interpolating between the
/// clip's frames.
class Voice {
 public:
  /// `start`: the first frame to play.
  Voice(AudioClip::Pointer playedClip, std::unique_ptr<AudioReader> clipReader, int outputRate,
        std::int64_t start)
      : clip(std::move(playedClip)),
        reader(std::move(clipReader)),
        channels(static_cast<std::size_t>(clip->Channels())),
        clipFramesPerOutputFrame(static_cast<double>(clip->SampleRate()) / outputRate),
        buffer(BlockFrames * channels),
        position(start) {
    if (start > 0) reader->Seek(start);
  }

  const AudioClip& Clip() const { return *clip; }
  /// Position in the clip, in frames.
  std::int64_t Position() const { return position; }
  bool HasStarted() const { return hasStarted; }
  bool HasEnded() const { return hasEnded; }
  bool IsAudible() const { return hasStarted && !hasEnded; }
  void FadeIn(int frames) {
    fade.JumpTo(0);
    fade.MoveTo(1, frames);
  }
  void FadeOut(int frames) { fade.MoveTo(0, frames); }

  /// Adds the next frames of the clip to `out`, converted to the mixer's sample rate. Adds nothing after the
  /// end of the clip.
  void MixInto(Frame* out, std::size_t frames, bool loop) {
    if (!hasStarted) FillWindow(loop);
    for (std::size_t i = 0; i < frames && !hasEnded; ++i) {
      const float gain = fade.Next(), t = static_cast<float>(fraction);
      // The output lies between the clip's frames b and c. `t` is its distance from b.
      const auto& [a, b, c, d] = window;
      out[i].left += gain * Interpolate(a.left, b.left, c.left, d.left, t);
      out[i].right += gain * Interpolate(a.right, b.right, c.right, d.right, t);

      // Advance in the clip. For example, a 24 kHz clip advances by half a frame if the mixer runs at 48 kHz.
      fraction += clipFramesPerOutputFrame;
      while (fraction >= 1 && !hasEnded) {
        MoveWindow(loop);
        fraction -= 1;
      }
    }
  }

 private:
  /// Reads the first frames of the clip into `window`.
  void FillWindow(bool loop) {
    // Nothing is played before the first frame, so `window[0]` stays silent.
    for (std::size_t i = 1; i < window.size(); ++i) window[i] = ReadFrame(loop);
    hasStarted = true;
    hasEnded = unplayedFrames == 0;
  }

  /// Moves `window` by one frame of the clip. Ends the voice after the last frame.
  void MoveWindow(bool loop) {
    std::shift_left(window.begin(), window.end(), 1);
    window.back() = ReadFrame(loop);
    --unplayedFrames;
    hasEnded = unplayedFrames <= 0;
    ++position;
    if (loop && position >= clip->FrameCount()) position = 0;
  }

  /// Returns the next frame of the clip. After its end, starts again or, without `loop`, returns silence.
  Frame ReadFrame(bool loop) {
    if (nextInBuffer == framesInBuffer) {
      FillBuffer(loop);
      if (framesInBuffer == 0) return {};
    }
    ++unplayedFrames;
    const float* const samples = buffer.data() + nextInBuffer * channels;
    ++nextInBuffer;
    return {samples[0], samples[channels > 1 ? 1 : 0]};
  }

  /// Reads the next frames of the clip into `buffer`. At the end of the clip, starts over if `loop` is true;
  /// otherwise, leaves the buffer empty.
  void FillBuffer(bool loop) {
    nextInBuffer = framesInBuffer = 0;
    try {
      framesInBuffer = reader->Read(buffer.data(), BlockFrames);
      if (framesInBuffer == 0 && loop && reader->Seek(0))
        framesInBuffer = reader->Read(buffer.data(), BlockFrames);
    } catch (const std::exception&) {
      // Decoding can throw, for example if memory is exhausted. End only this clip: an exception that escapes
      // the sound device's callback would crash the process.
    }
  }

  AudioClip::Pointer clip;
  std::unique_ptr<AudioReader> reader;
  std::size_t channels;
  double clipFramesPerOutputFrame;

  /// Samples that were read from the clip in advance.
  std::vector<float> buffer;
  std::size_t nextInBuffer = 0, framesInBuffer = 0;

  /// Four consecutive frames of the clip. The current output lies between the second and the third one:
  /// `fraction` is its distance from the second.
  std::array<Frame, 4> window{};
  double fraction = 0;
  /// Number of the clip's frames in `window` that haven't been played yet. At the end of the clip, silence
  /// fills the rest of the window.
  int unplayedFrames = 0;

  std::int64_t position;
  bool hasStarted = false, hasEnded = false;
  Ramp fade{1};
};

using VoicePtr = std::unique_ptr<Voice>;

/// Removes the voices that satisfy the condition from the list, and returns them.
std::vector<VoicePtr> ExtractVoices(std::vector<VoicePtr>& voices, const auto& condition) {
  std::vector<VoicePtr> extracted;
  for (VoicePtr& voice : voices) {
    if (condition(*voice)) extracted.push_back(std::move(voice));
  }
  std::erase(voices, nullptr);
  return extracted;
}

}  // namespace

/// The mixer's data for one `AudioSource`: its clip, its voices and its volume.
struct AudioSource::Channel {
  AudioClip::Pointer clip;
  /// The latest playback of `clip`, which may have ended. Null if the clip wasn't started or was stopped.
  VoicePtr voice;
  std::vector<VoicePtr> oneShots;
  /// Where the next playback of `clip` starts, in frames.
  std::int64_t startPosition = 0;
  Ramp volume{1};
  bool loop = false, isPaused = false;
  bool usesMasterVolume = true;

  template <class Function>
  void ForEachVoice(const Function& function) const {
    if (voice) function(*voice);
    for (const VoicePtr& oneShot : oneShots) function(*oneShot);
  }

  bool IsAudible() const {
    bool isAnyAudible = false;
    ForEachVoice([&](const Voice& v) { isAnyAudible = isAnyAudible || v.IsAudible(); });
    return isAnyAudible;
  }
};

struct AudioMixer::State {
  /// Protects the members and all channels. Don't open or destroy clips while it is locked: that would block
  /// `Render` and interrupt the output. So voices and clips are removed from their channel under the lock,
  /// but destroyed afterwards.
  std::mutex mutex;
  std::vector<AudioSource::Channel*> channels;
  Ramp master{1};
  int fadeFrames, volumeRampFrames;
  /// The fade-outs of stopped sounds, which the next blocks still have to play. They are rendered in advance
  /// because the sounds themselves are removed immediately.
  std::vector<Frame> fadeOuts;

  std::array<Frame, BlockFrames> output;
  std::array<Frame, BlockFrames> channelOutput;
  std::array<float, BlockFrames> masterGains;

  /// Renders the next milliseconds of a voice, which fade to silence, and adds them to `fadeOuts`. Must be
  /// called before the voice is removed or paused: otherwise its abrupt end would be heard as a click.
  void RenderFadeOut(const AudioSource::Channel& channel, Voice& voice) {
    if (channel.isPaused || !voice.HasStarted()) return;
    const auto frames = static_cast<std::size_t>(fadeFrames);
    std::fill_n(channelOutput.begin(), frames, Frame{});
    voice.FadeOut(fadeFrames);
    voice.MixInto(channelOutput.data(), frames, channel.loop);
    Ramp volume = channel.volume;
    const float masterGain = channel.usesMasterVolume ? master.Value() : 1;
    for (std::size_t i = 0; i < frames; ++i) {
      const float gain = masterGain * volume.Next();
      fadeOuts[i].left += gain * channelOutput[i].left;
      fadeOuts[i].right += gain * channelOutput[i].right;
    }
  }

  /// Stops the clip of a channel with a fade-out. Returns its voice, or null if there is none. The caller
  /// must destroy the voice after unlocking the mutex.
  VoicePtr StopClip(AudioSource::Channel& channel) {
    if (channel.voice) RenderFadeOut(channel, *channel.voice);
    return std::move(channel.voice);
  }

  /// Renders the next frames into `output`, at most one block.
  void RenderBlock(std::size_t frames) {
    MoveFadeOutsToOutput(frames);
    for (std::size_t i = 0; i < frames; ++i) masterGains[i] = master.Next();
    for (AudioSource::Channel* channel : channels) {
      if (!channel->isPaused) MixChannel(*channel, frames);
    }
  }

 private:
  /// Initializes the output block with the remaining fade-outs of stopped sounds.
  void MoveFadeOutsToOutput(std::size_t frames) {
    const auto count = static_cast<std::ptrdiff_t>(std::min(frames, fadeOuts.size()));
    output.fill({});
    std::copy_n(fadeOuts.begin(), count, output.begin());
    std::shift_left(fadeOuts.begin(), fadeOuts.end(), count);
    std::fill(fadeOuts.end() - count, fadeOuts.end(), Frame{});
  }

  /// Mixes the next frames of a channel's voices into `output`, scaled by the channel's volume.
  void MixChannel(AudioSource::Channel& channel, std::size_t frames) {
    std::fill_n(channelOutput.begin(), frames, Frame{});
    if (channel.voice) channel.voice->MixInto(channelOutput.data(), frames, channel.loop);
    for (const auto& oneShot : channel.oneShots)
      oneShot->MixInto(channelOutput.data(), frames, /*loop=*/false);
    for (std::size_t i = 0; i < frames; ++i) {
      const float gain = channel.volume.Next() * (channel.usesMasterVolume ? masterGains[i] : 1);
      output[i].left += gain * channelOutput[i].left;
      output[i].right += gain * channelOutput[i].right;
    }
  }
};

AudioMixer::AudioMixer(int sampleRate) : sampleRate(sampleRate), state(std::make_unique<State>()) {
  const auto toFrames = [&](float seconds) {
    return std::max(1, static_cast<int>(static_cast<float>(sampleRate) * seconds));
  };
  state->fadeFrames = std::min(toFrames(FadeSeconds), static_cast<int>(BlockFrames));
  state->volumeRampFrames = toFrames(VolumeRampSeconds);
  state->fadeOuts.resize(static_cast<std::size_t>(state->fadeFrames));
}

AudioMixer::~AudioMixer() = default;

void AudioMixer::SetMasterVolume(float decibels) {
  const std::lock_guard lock(state->mutex);
  state->master.MoveTo(std::pow(10.0f, decibels / 20), state->volumeRampFrames);
}

// Stops all playbacks of the clip. Their fade-outs are rendered in advance, so that the voices can be removed
// immediately.
void AudioMixer::RemoveClip(const AudioClip& clip) {
  // Declared before the lock, so that the voices and clips are destroyed after it is released.
  std::vector<VoicePtr> removedVoices;
  std::vector<AudioClip::Pointer> removedClips;
  const std::lock_guard lock(state->mutex);
  const auto playsClip = [&](const Voice& voice) { return &voice.Clip() == &clip; };
  for (AudioSource::Channel* channel : state->channels) {
    for (VoicePtr& oneShot : ExtractVoices(channel->oneShots, playsClip)) {
      state->RenderFadeOut(*channel, *oneShot);
      removedVoices.push_back(std::move(oneShot));
    }
    if (channel->clip.get() == &clip) {
      removedVoices.push_back(state->StopClip(*channel));
      removedClips.push_back(std::move(channel->clip));
      channel->startPosition = 0;
    }
  }
}

void AudioMixer::Render(float* stereo, std::size_t frames) {
  const std::lock_guard lock(state->mutex);
  while (frames > 0) {
    const std::size_t count = std::min(frames, BlockFrames);
    state->RenderBlock(count);
    for (const Frame& frame : std::span(state->output).first(count)) {
      *stereo++ = std::clamp(frame.left, -1.0f, 1.0f);
      *stereo++ = std::clamp(frame.right, -1.0f, 1.0f);
    }
    frames -= count;
  }
}

AudioSource::AudioSource(AudioMixer& mixer, bool usesMasterVolume)
    : mixer(mixer), channel(std::make_unique<Channel>()) {
  channel->usesMasterVolume = usesMasterVolume;
  const std::lock_guard lock(mixer.state->mutex);
  mixer.state->channels.push_back(channel.get());
}

AudioSource::~AudioSource() {
  Stop();
  const std::lock_guard lock(mixer.state->mutex);
  std::erase(mixer.state->channels, channel.get());
}

void AudioSource::SetClip(AudioClip::Pointer clip) {
  if (clip == channel->clip) return;
  // Declared before the lock, so that the previous clip and its voice are destroyed after it is released.
  AudioClip::Pointer previousClip;
  VoicePtr previousVoice;
  const std::lock_guard lock(mixer.state->mutex);
  previousVoice = mixer.state->StopClip(*channel);
  previousClip = std::move(channel->clip);
  channel->clip = std::move(clip);
  channel->startPosition = 0;
}

AudioClip::Pointer AudioSource::Clip() const {
  return channel->clip;
}

void AudioSource::SetLoop(bool loop) {
  const std::lock_guard lock(mixer.state->mutex);
  channel->loop = loop;
}

void AudioSource::SetVolume(float volume) {
  volume = std::clamp(volume, 0.0f, 1.0f);
  const std::lock_guard lock(mixer.state->mutex);
  if (channel->IsAudible()) {
    channel->volume.MoveTo(volume, mixer.state->volumeRampFrames);
  } else {
    // Sounds that start now must have the new volume from the beginning.
    channel->volume.JumpTo(volume);
  }
}

/// Starts the clip at `startPosition`, unless it is already playing.
void AudioSource::Play() {
  if (!channel->clip || IsPlaying()) return;
  auto reader = channel->clip->Open();
  if (!reader) return;
  auto voice =
      std::make_unique<Voice>(channel->clip, std::move(reader), mixer.sampleRate, channel->startPosition);
  voice->FadeIn(mixer.state->fadeFrames);
  const std::lock_guard lock(mixer.state->mutex);
  channel->voice.swap(voice);  // the previous voice is destroyed after the lock is released
  channel->startPosition = 0;
}

void AudioSource::Stop() {
  // Declared before the lock, so that the voices are destroyed after it is released.
  std::vector<VoicePtr> stoppedVoices;
  const std::lock_guard lock(mixer.state->mutex);
  stoppedVoices.swap(channel->oneShots);
  if (channel->voice) stoppedVoices.push_back(std::move(channel->voice));
  for (const VoicePtr& voice : stoppedVoices) mixer.state->RenderFadeOut(*channel, *voice);
  channel->startPosition = 0;
}

bool AudioSource::IsPlaying() const {
  const std::lock_guard lock(mixer.state->mutex);
  return channel->voice && !channel->voice->HasEnded();
}

void AudioSource::SetPaused(bool paused) {
  const std::lock_guard lock(mixer.state->mutex);
  if (channel->isPaused == paused) return;
  if (paused) {
    channel->ForEachVoice([&](Voice& voice) { mixer.state->RenderFadeOut(*channel, voice); });
  } else {
    channel->ForEachVoice([&](Voice& voice) { voice.FadeIn(mixer.state->fadeFrames); });
  }
  channel->isPaused = paused;
}

/// Plays a clip once, in addition to everything that is already playing. Also removes ended one-shots.
void AudioSource::PlayOnce(AudioClip::Pointer clip) {
  auto reader = clip ? clip->Open() : nullptr;
  if (!reader) return;
  auto voice = std::make_unique<Voice>(std::move(clip), std::move(reader), mixer.sampleRate, /*start=*/0);
  voice->FadeIn(mixer.state->fadeFrames);

  // Declared before the lock, so that the voices are destroyed after it is released.
  std::vector<VoicePtr> endedVoices;
  const std::lock_guard lock(mixer.state->mutex);
  endedVoices = ExtractVoices(channel->oneShots, [](const Voice& oneShot) { return oneShot.HasEnded(); });
  channel->oneShots.push_back(std::move(voice));
}

std::int64_t AudioSource::PositionInFrames() const {
  const std::lock_guard lock(mixer.state->mutex);
  const bool isPlaying = channel->voice && !channel->voice->HasEnded();
  return isPlaying ? channel->voice->Position() : channel->startPosition;
}

/// Seeks to a frame of the clip. If the clip is playing, restarts it there with a new voice.
void AudioSource::SetPosition(std::int64_t frame) {
  if (!channel->clip) return;
  const bool wasPlaying = IsPlaying();
  VoicePtr previousVoice;  // destroyed after the mutex has been unlocked
  {
    const std::lock_guard lock(mixer.state->mutex);
    previousVoice = mixer.state->StopClip(*channel);
    const std::int64_t lastFrame = std::max<std::int64_t>(0, channel->clip->FrameCount() - 1);
    channel->startPosition = std::clamp<std::int64_t>(frame, 0, lastFrame);
  }
  if (wasPlaying) Play();
}

}  // namespace Plotvane
