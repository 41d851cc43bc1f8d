#include "platform/audio/AudioMixer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <vector>

namespace Plotvane {
namespace {

constexpr std::size_t BlockFrames = 512;
// Long enough not to click, short enough to leave the beat of a drum.
constexpr float EdgeSeconds = 0.004f;
// Fades set a volume once per frame: gliding over a frame's length joins their steps to a line.
constexpr float GlideSeconds = 0.03f;

/// A factor that reaches its target in even steps, one per output frame.
class Glide {
 public:
  explicit Glide(float value) : value(value), target(value) {}
  void Set(float newTarget, int frames) {
    if (newTarget == target) return;
    target = newTarget;
    left = frames;
    step = (target - value) / static_cast<float>(frames);
  }
  void Jump(float newValue) {
    value = target = newValue;
    left = 0;
  }
  float Next() {
    if (left == 0) return value;
    value = --left == 0 ? target : value + step;
    return value;
  }
  float Now() const { return value; }

 private:
  float value, target, step = 0;
  int left = 0;
};

struct Frame {
  float left = 0, right = 0;
};

/// The curve through b and c at `t` that also fits their neighbours.
float Between(float a, float b, float c, float d, float t) {
  return b + 0.5f * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

/// One sounding clip.
class Voice {
 public:
  Voice(AudioClip::Pointer played, std::unique_ptr<AudioReader> opened, int outputRate, std::int64_t start)
      : clip(std::move(played)),
        reader(std::move(opened)),
        channels(static_cast<std::size_t>(clip->Channels())),
        ratio(static_cast<double>(clip->SampleRate()) / outputRate),
        block(BlockFrames * channels),
        position(start) {
    if (start > 0) reader->Seek(start);
  }

  const AudioClip& Clip() const { return *clip; }
  std::int64_t Position() const { return position; }
  bool HasEnded() const { return ended; }
  /// Nothing of it was heard yet.
  bool IsFresh() const { return !primed; }
  void FadeIn(int frames) {
    edge.Jump(0);
    edge.Set(1, frames);
  }
  void FadeOut(int frames) { edge.Set(0, frames); }

  void AddTo(Frame* out, std::size_t frames, bool loop) {
    if (!primed) {
      for (int i = 1; i < 4; ++i) near[i] = Fetch(loop);
      primed = true;
      ended = remaining == 0;
    }
    for (std::size_t i = 0; i < frames && !ended; ++i) {
      const float gain = edge.Next(), t = static_cast<float>(fraction);
      out[i].left += gain * Between(near[0].left, near[1].left, near[2].left, near[3].left, t);
      out[i].right += gain * Between(near[0].right, near[1].right, near[2].right, near[3].right, t);
      for (fraction += ratio; fraction >= 1 && !ended; fraction -= 1) Advance(loop);
    }
  }

 private:
  void Advance(bool loop) {
    std::move(near.begin() + 1, near.end(), near.begin());
    near[3] = Fetch(loop);
    // `near[1]` is what sounds: the clip ends when no frame that was read is left there.
    ended = --remaining <= 0;
    if (++position >= clip->Frames() && loop) position = 0;
  }

  /// The next frame of the clip; looped, its first one follows its last.
  Frame Fetch(bool loop) {
    if (next == filled) {
      next = 0;
      filled = reader->Read(block.data(), BlockFrames);
      if (filled == 0 && loop && reader->Seek(0)) filled = reader->Read(block.data(), BlockFrames);
      if (filled == 0) return {};
    }
    ++remaining;
    const float* samples = &block[next++ * channels];
    return {samples[0], samples[channels > 1 ? 1 : 0]};
  }

  AudioClip::Pointer clip;
  std::unique_ptr<AudioReader> reader;
  std::size_t channels;
  double ratio, fraction = 0;
  std::vector<float> block;
  std::size_t next = 0, filled = 0;
  std::array<Frame, 4> near{};
  std::int64_t position;
  int remaining = 0;
  bool primed = false, ended = false;
  Glide edge{1};
};

}  // namespace

/// What a source has in the mixer.
struct AudioSource::Channel {
  AudioClip::Pointer clip;
  std::unique_ptr<Voice> voice;  // of the clip, while it plays
  std::vector<std::unique_ptr<Voice>> oneShots;
  std::int64_t start = 0;
  Glide volume{1};
  bool loop = false, paused = false;
  bool followsMaster = true;
};

struct AudioMixer::State {
  // Held while a block is mixed and while a source changes. Clips are opened and closed outside.
  std::mutex mutex;
  std::vector<AudioSource::Channel*> channels;
  Glide master{1};
  std::vector<float> masterLevels = std::vector<float>(BlockFrames);
  std::vector<Frame> block = std::vector<Frame>(BlockFrames);
  // What stopped sounds still have to say: they are gone when Stop() returns.
  std::vector<Frame> tail;
  int edgeFrames, glideFrames;

  /// Plays the last moment of a voice into the tail.
  void End(AudioSource::Channel& channel, Voice& voice) {
    if (channel.paused || voice.IsFresh()) return;
    const auto frames = static_cast<std::size_t>(edgeFrames);
    std::fill_n(block.begin(), frames, Frame{});
    voice.FadeOut(edgeFrames);
    voice.AddTo(block.data(), frames, channel.loop);
    Glide volume = channel.volume;
    const float level = channel.followsMaster ? master.Now() : 1;
    for (std::size_t i = 0; i < frames; ++i) {
      const float gain = level * volume.Next();
      tail[i].left += gain * block[i].left;
      tail[i].right += gain * block[i].right;
    }
  }
};

AudioMixer::AudioMixer(int sampleRate) : sampleRate(sampleRate), state(std::make_unique<State>()) {
  state->edgeFrames = std::clamp(static_cast<int>(static_cast<float>(sampleRate) * EdgeSeconds), 1,
                                 static_cast<int>(BlockFrames));
  state->glideFrames = std::max(1, static_cast<int>(static_cast<float>(sampleRate) * GlideSeconds));
  state->tail.resize(static_cast<std::size_t>(state->edgeFrames));
}

AudioMixer::~AudioMixer() = default;

void AudioMixer::SetMasterLevel(float decibels) {
  std::lock_guard lock(state->mutex);
  state->master.Set(std::pow(10.0f, decibels / 20), state->glideFrames);
}

void AudioMixer::RemoveClip(const AudioClip& clip) {
  // Voices close their readers here, after the lock is released.
  std::vector<std::unique_ptr<Voice>> ended;
  std::vector<AudioClip::Pointer> dropped;
  std::lock_guard lock(state->mutex);
  for (AudioSource::Channel* channel : state->channels) {
    for (auto& voice : channel->oneShots) {
      if (&voice->Clip() != &clip) continue;
      state->End(*channel, *voice);
      ended.push_back(std::move(voice));
    }
    std::erase(channel->oneShots, nullptr);
    if (channel->clip.get() != &clip) continue;
    if (channel->voice) state->End(*channel, *channel->voice);
    ended.push_back(std::move(channel->voice));
    dropped.push_back(std::move(channel->clip));
    channel->start = 0;
  }
}

void AudioMixer::Render(float* stereo, std::size_t frames) {
  State& s = *state;
  std::lock_guard lock(s.mutex);
  std::array<Frame, BlockFrames> sum;
  while (frames > 0) {
    const std::size_t count = std::min(frames, BlockFrames);
    const std::size_t ending = std::min(count, s.tail.size());
    std::fill(std::copy_n(s.tail.begin(), ending, sum.begin()), sum.end(), Frame{});
    std::fill(std::move(s.tail.begin() + static_cast<std::ptrdiff_t>(ending), s.tail.end(), s.tail.begin()),
              s.tail.end(), Frame{});

    for (std::size_t i = 0; i < count; ++i) s.masterLevels[i] = s.master.Next();
    for (AudioSource::Channel* channel : s.channels) {
      if (channel->paused) continue;
      std::fill_n(s.block.begin(), count, Frame{});
      if (channel->voice) channel->voice->AddTo(s.block.data(), count, channel->loop);
      for (auto& voice : channel->oneShots) voice->AddTo(s.block.data(), count, false);
      for (std::size_t i = 0; i < count; ++i) {
        const float gain = channel->volume.Next() * (channel->followsMaster ? s.masterLevels[i] : 1);
        sum[i].left += gain * s.block[i].left;
        sum[i].right += gain * s.block[i].right;
      }
    }
    for (std::size_t i = 0; i < count; ++i) {
      *stereo++ = std::clamp(sum[i].left, -1.0f, 1.0f);
      *stereo++ = std::clamp(sum[i].right, -1.0f, 1.0f);
    }
    frames -= count;
  }
}

AudioSource::AudioSource(AudioMixer& mixer, bool followsMaster)
    : mixer(mixer), channel(std::make_unique<Channel>()) {
  channel->followsMaster = followsMaster;
  std::lock_guard lock(mixer.state->mutex);
  mixer.state->channels.push_back(channel.get());
}

AudioSource::~AudioSource() {
  Stop();
  std::lock_guard lock(mixer.state->mutex);
  std::erase(mixer.state->channels, channel.get());
}

void AudioSource::SetClip(AudioClip::Pointer clip) {
  if (clip == channel->clip) return;
  std::unique_ptr<Voice> ended;
  std::lock_guard lock(mixer.state->mutex);
  if (channel->voice) mixer.state->End(*channel, *channel->voice);
  ended = std::move(channel->voice);
  channel->clip.swap(clip);
  channel->start = 0;
}

AudioClip::Pointer AudioSource::Clip() const {
  return channel->clip;
}

void AudioSource::SetLoop(bool loop) {
  std::lock_guard lock(mixer.state->mutex);
  channel->loop = loop;
}

void AudioSource::SetVolume(float volume) {
  volume = std::clamp(volume, 0.0f, 1.0f);
  const auto heard = [](const std::unique_ptr<Voice>& voice) {
    return !voice->IsFresh() && !voice->HasEnded();
  };
  std::lock_guard lock(mixer.state->mutex);
  if ((channel->voice && heard(channel->voice)) || std::ranges::any_of(channel->oneShots, heard)) {
    channel->volume.Set(volume, mixer.state->glideFrames);
  } else {
    channel->volume.Jump(volume);
  }
}

void AudioSource::Play() {
  if (!channel->clip || IsPlaying()) return;
  auto reader = channel->clip->Open();
  if (!reader) return;
  auto voice = std::make_unique<Voice>(channel->clip, std::move(reader), mixer.sampleRate, channel->start);
  voice->FadeIn(mixer.state->edgeFrames);
  std::lock_guard lock(mixer.state->mutex);
  channel->voice.swap(voice);
  channel->start = 0;
}

void AudioSource::Stop() {
  std::vector<std::unique_ptr<Voice>> ended;
  std::lock_guard lock(mixer.state->mutex);
  ended.swap(channel->oneShots);
  if (channel->voice) ended.push_back(std::move(channel->voice));
  for (const auto& voice : ended) mixer.state->End(*channel, *voice);
  channel->start = 0;
}

bool AudioSource::IsPlaying() const {
  std::lock_guard lock(mixer.state->mutex);
  return channel->voice && !channel->voice->HasEnded();
}

void AudioSource::SetPaused(bool paused) {
  std::lock_guard lock(mixer.state->mutex);
  if (channel->paused == paused) return;
  const auto turn = [&](Voice& voice) {
    if (paused) {
      mixer.state->End(*channel, voice);
    } else {
      voice.FadeIn(mixer.state->edgeFrames);
    }
  };
  if (channel->voice) turn(*channel->voice);
  for (const auto& voice : channel->oneShots) turn(*voice);
  channel->paused = paused;
}

void AudioSource::PlayOnce(AudioClip::Pointer clip) {
  auto reader = clip ? clip->Open() : nullptr;
  if (!reader) return;
  auto voice = std::make_unique<Voice>(std::move(clip), std::move(reader), mixer.sampleRate, 0);
  voice->FadeIn(mixer.state->edgeFrames);
  std::vector<std::unique_ptr<Voice>> ended;
  std::lock_guard lock(mixer.state->mutex);
  for (auto& old : channel->oneShots) {
    if (old->HasEnded()) ended.push_back(std::move(old));
  }
  std::erase(channel->oneShots, nullptr);
  channel->oneShots.push_back(std::move(voice));
}

std::int64_t AudioSource::Position() const {
  std::lock_guard lock(mixer.state->mutex);
  return channel->voice && !channel->voice->HasEnded() ? channel->voice->Position() : channel->start;
}

void AudioSource::SetPosition(std::int64_t frame) {
  if (!channel->clip) return;
  frame = std::clamp<std::int64_t>(frame, 0, channel->clip->Frames() - 1);
  const bool playing = IsPlaying();
  std::unique_ptr<Voice> ended;
  {
    std::lock_guard lock(mixer.state->mutex);
    if (channel->voice) mixer.state->End(*channel, *channel->voice);
    ended = std::move(channel->voice);
    channel->start = frame;
  }
  if (playing) Play();
}

}  // namespace Plotvane
