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
      effects(media.mixer),
      voices(media.mixer) {}

void Audio::SetActive(bool active) {
  ambient.SetPaused(!active);
  music.SetPaused(!active);
  effects.SetPaused(!active);
  voices.SetPaused(!active);
}

void Audio::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  playedCommands.clear();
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

bool Audio::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
  using namespace Commands::Audio;
  const auto at = [&](CommandTimeline::EventCallback action) {
    timeline.AddEvent(command->id, command->startTime, std::move(action));
    return true;
  };
  const auto loop = [&](const auto& play, FadingChannel& channel) {
    return at([play, &channel, &resources](float) {
      channel.Play(resources.Get<const AudioClip>({play->name}), play->fadeTime);
    });
  };
  const auto once = [&](const PlayCommand& play, AudioSource& source) {
    return at([this, command, name = play.name, &source, &resources](float late) {
      Once(command, [&] {
        const auto clip = resources.Get<const AudioClip>({name});
        if (clip && clip->Length() > late) source.PlayOnce(clip);
      });
    });
  };
  const auto stopAll = [&](AudioSource& source) {
    return at([this, command, &source](float) { Once(command, [&] { source.Stop(); }); });
  };

  if (const auto play = As<PlayAmbient>(command)) return loop(play, ambient);
  if (const auto play = As<PlayBGM>(command)) return loop(play, music);
  if (const auto stop = As<StopAmbient>(command))
    return at([this, stop](float) { ambient.Stop(stop->fadeTime); });
  if (const auto stop = As<StopBGM>(command)) return at([this, stop](float) { music.Stop(stop->fadeTime); });
  if (const auto play = As<PlaySFX>(command)) return once(*play, effects);
  if (const auto play = As<PlayVoice>(command)) return once(*play, voices);
  if (As<StopAllSFX>(command)) return stopAll(effects);
  if (As<StopAllVoices>(command)) return stopAll(voices);
  return false;
}

void Audio::Once(const CommandPtr& command, const std::function<void()>& action) {
  if (playedCommands.insert(command).second) action();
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
  if (onMainVolume) onMainVolume(settings.mainVolume);
}

void Audio::Reset() {
  playedCommands.clear();
  ambient.Stop(0);
  music.Stop(0);
  effects.Stop();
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
