#include "modules/Audio.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "media/AudioClipLoader.h"
#include "story/PlaybackSettings.h"
#include "story/commands/Audio.h"

namespace Plotvane {
namespace {

constexpr float MinFadeTime = 0.05f;

/// Also for times that are no number.
bool IsInstant(float fadeTime) {
  return !(fadeTime >= MinFadeTime);
}

template <class Kind>
std::shared_ptr<Kind> As(const CommandPtr& command) {
  return std::dynamic_pointer_cast<Kind>(command);
}

}  // namespace

Audio::Audio(Engine& engine, Media& media)
    : engine(engine),
      media(media),
      ambient(media.mixer),
      music(media.mixer),
      sounds(media.mixer),
      voices(media.mixer) {
  using namespace Commands::Audio;
  using enum CommandEffects::RunPolicy;
  using EventContext = CommandEffects::EventContext;
  const auto loop = [](FadingChannel& channel) {
    return [&channel](const auto& play, const EventContext& context) {
      channel.Play(context.resources.Get<const AudioClip>({play.name}), play.fadeTime);
    };
  };
  const auto fadeOut = [](FadingChannel& channel) {
    return [&channel](const auto& stop) { channel.Stop(stop.fadeTime); };
  };
  const auto playOnce = [](AudioSource& source) {
    return [&source](const PlayCommand& play, const EventContext& context) {
      const auto clip = context.resources.Get<const AudioClip>({play.name});
      if (clip && clip->Length() > context.late) source.PlayOnce(clip);
    };
  };
  const auto silence = [](AudioSource& source) { return [&source](const Command&) { source.Stop(); }; };

  effects.On<PlayAmbient>(Always, loop(ambient))
      .On<PlayBGM>(Always, loop(music))
      .On<StopAmbient>(Always, fadeOut(ambient))
      .On<StopBGM>(Always, fadeOut(music))
      .On<PlaySFX>(OncePerState, playOnce(sounds))
      .On<PlayVoice>(OncePerState, playOnce(voices))
      .On<StopAllSFX>(OncePerState, silence(sounds))
      .On<StopAllVoices>(OncePerState, silence(voices));
}

void Audio::SetActive(bool active) {
  ambient.SetPaused(!active);
  music.SetPaused(!active);
  sounds.SetPaused(!active);
  voices.SetPaused(!active);
}

void Audio::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    const auto play = As<Commands::Audio::PlayCommand>(command);
    if (!play) continue;
    if (As<Commands::Audio::PlayBGM>(command) || As<Commands::Audio::PlayAmbient>(command)) {
      requests.Request<AudioResource>({play->name}, media);
    } else {
      requests.Request<AudioClipLoader>({play->name}, media);
    }
  }
  // What sounds now stays loaded, whether or not the state plays it again.
  requests.Request<AudioResource>({ambient.ClipName()}, media);
  requests.Request<AudioResource>({music.ClipName()}, media);
}

void Audio::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  ambient.OnStateStart();
  music.OnStateStart();
}

void Audio::UpdateModule(CommandTimeline&, float) {
  // Fades run on while the story's own clock stands still.
  ambient.Update(engine.Frame().seconds);
  music.Update(engine.Frame().seconds);
}

void Audio::ApplyPlaybackSettings(const PlaybackSettings& settings) {
  constexpr float least = std::numeric_limits<float>::denorm_min();
  media.mixer.SetMasterLevel(20 * std::log10(std::max(least, std::min(settings.mainVolume, 1.0f))));
  if (onMainVolumeChanged) onMainVolumeChanged(settings.mainVolume);
}

void Audio::Reset() {
  ambient.Stop(0);
  music.Stop(0);
  sounds.Stop();
  voices.Stop();
}

void Audio::FadingChannel::Play(AudioClip::Pointer clip, float time) {
  if (!clip) return Stop(time / 2);
  Begin(Fade::None, 0);
  stopPending = false;
  if (clip->Name() == ClipName()) {
    if (clip != source.Clip()) {
      const std::int64_t position = source.Position();
      source.SetClip(std::move(clip));
      source.SetPosition(position);
      isPlaying = false;
    }
    if (!isPlaying) source.Play();
    isPlaying = true;
    if (level >= 1) return;
    if (IsInstant(time)) return SetLevel(1);
    return Begin(Fade::In, time);
  }
  if (IsInstant(time)) {
    Start(std::move(clip));
    return SetLevel(1);
  }
  if (isPlaying) {
    Begin(Fade::Out, time / 2);
    next = std::move(clip);
    return;
  }
  Start(std::move(clip));
  SetLevel(0);
  Begin(Fade::In, time / 2);
}

void Audio::FadingChannel::Stop(float time) {
  stopPending = false;
  Begin(Fade::None, 0);
  if (IsInstant(time)) return End();
  Begin(Fade::Out, time);
}

void Audio::FadingChannel::OnStateStart() {
  if (fade == Fade::Out && !next) return;
  Begin(Fade::None, 0);
  stopPending = isPlaying;
}

void Audio::FadingChannel::Update(float seconds) {
  if (stopPending) {
    // The clip stays, so that the state can still start it again.
    source.Stop();
    isPlaying = stopPending = false;
  }
  if (fade == Fade::Out) {
    if (level > 0) return SetLevel(level - seconds / fadeTime);
    End();
    if (!next) return Begin(Fade::None, 0);
    Start(std::move(next));
    Begin(Fade::In, fadeTime);
  }
  if (fade == Fade::In) {
    if (level >= 1) return Begin(Fade::None, 0);
    SetLevel(level + seconds / fadeTime);
  }
}

std::string Audio::FadingChannel::ClipName() const {
  const auto clip = source.Clip();
  return clip ? clip->Name() : "";
}

void Audio::FadingChannel::Begin(Fade newFade, float time) {
  fade = newFade;
  fadeTime = time;
  next.reset();
}

void Audio::FadingChannel::SetLevel(float newLevel) {
  level = std::clamp(newLevel, 0.0f, 1.0f);
  source.SetVolume(level * level * level);
}

void Audio::FadingChannel::Start(AudioClip::Pointer clip) {
  source.SetClip(std::move(clip));
  source.Play();
  isPlaying = true;
}

void Audio::FadingChannel::End() {
  source.Stop();
  source.SetClip(nullptr);
  isPlaying = false;
}

}  // namespace Plotvane
