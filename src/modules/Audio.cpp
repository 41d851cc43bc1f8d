#include "modules/Audio.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "media/AudioClipLoader.h"
#include "story/PlaybackSettings.h"
#include "story/commands/Audio.h"

namespace Plotvane {
namespace {

using EventContext = CommandEffects::EventContext;
using Commands::Audio::PlayCommand;

/// Shorter fades are skipped.
constexpr float MinFadeSeconds = 0.05f;

/// Whether the fade is so short that it is skipped. Also true for NaN.
bool IsInstant(float fadeSeconds) {
  return !(fadeSeconds >= MinFadeSeconds);
}

/// Whether the command plays its clip in a loop.
bool IsLoop(const PlayCommand& command) {
  return dynamic_cast<const Commands::Audio::PlayBGM*>(&command) ||
         dynamic_cast<const Commands::Audio::PlayAmbient*>(&command);
}

AudioClip::Pointer GetClip(const PlayCommand& command, const EventContext& context) {
  return context.resources.Get<const AudioClip>({command.name});
}

void PlayOnce(AudioSource& source, const PlayCommand& command, const EventContext& context) {
  const AudioClip::Pointer clip = GetClip(command, context);
  // After a jump, sounds that would have ended by now must not play.
  if (clip && clip->LengthInSeconds() > context.secondsLate) source.PlayOnce(clip);
}

/// Requests a clip that is decoded during playback. This saves memory: loops can be long.
void RequestStreamedClip(const std::string& name, IResourceRequests& requests, Media& media) {
  requests.Request<AudioResource>({name}, media);
}

/// Requests a clip that is decoded in advance: sound effects and voices must start without delay.
void RequestDecodedClip(const std::string& name, IResourceRequests& requests, Media& media) {
  requests.Request<AudioClipLoader>({name}, media);
}

}  // namespace

Audio::Audio(Engine& engine, Media& media)
    : engine(engine),
      media(media),
      ambient(media.mixer),
      music(media.mixer),
      sounds(media.mixer),
      voices(media.mixer) {
  RegisterLoopCommands();
  RegisterSoundCommands();
}

// Registers the commands that play and stop music and ambience. Their policy is `Always`: they also run if
// the story jumps past them, so that the right music plays after the jump.
void Audio::RegisterLoopCommands() {
  using namespace Commands::Audio;
  using enum CommandEffects::RunPolicy;
  effects.RegisterEffect<PlayAmbient>(Always,
                                      [this](const PlayAmbient& command, const EventContext& context) {
                                        ambient.Play(GetClip(command, context), command.fadeTime);
                                      });
  effects.RegisterEffect<PlayBGM>(Always, [this](const PlayBGM& command, const EventContext& context) {
    music.Play(GetClip(command, context), command.fadeTime);
  });
  effects.RegisterEffect<StopAmbient>(Always,
                                      [this](const StopAmbient& command) { ambient.Stop(command.fadeTime); });
  effects.RegisterEffect<StopBGM>(Always, [this](const StopBGM& command) { music.Stop(command.fadeTime); });
}

// Registers the commands that play and stop sound effects and voices. When the story jumps back within a
// state (a section of the chapter), it reruns all commands up to the target, to restore the scene.
// `OncePerState` prevents the sounds from being played again.
void Audio::RegisterSoundCommands() {
  using namespace Commands::Audio;
  using enum CommandEffects::RunPolicy;
  effects.RegisterEffect<PlaySFX>(OncePerState, [this](const PlaySFX& command, const EventContext& context) {
    PlayOnce(sounds, command, context);
  });
  effects.RegisterEffect<PlayVoice>(
      OncePerState,
      [this](const PlayVoice& command, const EventContext& context) { PlayOnce(voices, command, context); });
  effects.RegisterEffect<StopAllSFX>(OncePerState, [this](const StopAllSFX&) { sounds.Stop(); });
  effects.RegisterEffect<StopAllVoices>(OncePerState, [this](const StopAllVoices&) { voices.Stop(); });
}

void Audio::SetActive(bool active) {
  ambient.SetPaused(!active);
  music.SetPaused(!active);
  sounds.SetPaused(!active);
  voices.SetPaused(!active);
}

// Requests the audio files that the commands of the next state (a section of the chapter) need.
void Audio::PrepareResources(const CommandList& commands, IResourceRequests& requests) {
  for (const CommandPtr& command : commands) {
    const auto* play = dynamic_cast<const PlayCommand*>(command.get());
    if (!play) continue;
    if (IsLoop(*play)) {
      RequestStreamedClip(play->name, requests, media);
    } else {
      RequestDecodedClip(play->name, requests, media);
    }
  }
  // Keep the current loops loaded: they keep playing until the new state starts, and may then fade out.
  RequestStreamedClip(ambient.ClipName(), requests, media);
  RequestStreamedClip(music.ClipName(), requests, media);
}

void Audio::OnStateStart(CommandTimeline&, const CommandList&, IResources&) {
  ambient.OnStateStart();
  music.OnStateStart();
}

void Audio::UpdateModule(CommandTimeline&, float /*seconds*/) {
  // Stop the loops of the previous state, unless the new state has played them again by now.
  ambient.ApplyPendingStop();
  music.ApplyPendingStop();
  // Use the frame time instead of the story's clock: fades continue while the clock is stopped.
  ambient.UpdateFade(engine.CurrentInput().seconds);
  music.UpdateFade(engine.CurrentInput().seconds);
}

void Audio::ApplyPlaybackSettings(const PlaybackSettings& settings) {
  // The logarithm of 0 would be minus infinity.
  constexpr float MinVolume = std::numeric_limits<float>::denorm_min();
  const float volume = std::max(MinVolume, std::min(settings.mainVolume, 1.0f));
  const float decibels = 20 * std::log10(volume);
  media.mixer.SetMasterVolume(decibels);
  if (onMainVolumeChanged) onMainVolumeChanged(settings.mainVolume);
}

void Audio::Reset() {
  ambient.Stop(0);
  music.Stop(0);
  sounds.Stop();
  voices.Stop();
}

void Audio::FadingChannel::Play(AudioClip::Pointer clip, float fadeSeconds) {
  StopFade();
  isStopPending = false;
  const bool isCurrentClip = clip && clip->Name() == ClipName();
  if (!isCurrentClip) return FadeTo(std::move(clip), fadeSeconds);
  if (clip != source.Clip()) SwitchToReloadedClip(std::move(clip));
  ResumeCurrentClip(fadeSeconds);
}

// Replaces the current clip with another one: first fades out the current clip, then fades in the new one.
// Each fade takes half of `fadeSeconds`, even if only one of them is needed.
void Audio::FadingChannel::FadeTo(AudioClip::Pointer newClip, float fadeSeconds) {
  const float halfFadeSeconds = fadeSeconds / 2;
  if (!newClip) {
    Stop(halfFadeSeconds);
  } else if (IsInstant(fadeSeconds)) {
    StartClip(std::move(newClip));
    SetVolume(1);
  } else if (isPlaying) {
    StartFade(Fade::Out, halfFadeSeconds);
    nextClip = std::move(newClip);  // starts when the current clip has faded out
  } else {
    StartClip(std::move(newClip));
    SetVolume(0);
    StartFade(Fade::In, halfFadeSeconds);
  }
}

// Replaces the current clip with a copy of it, without changing the playback position. This happens if the
// clip's file has been loaded again for a new section of the story.
void Audio::FadingChannel::SwitchToReloadedClip(AudioClip::Pointer reloadedClip) {
  const std::int64_t position = source.PositionInFrames();
  source.SetClip(std::move(reloadedClip));
  source.SetPosition(position);
  if (isPlaying) source.Play();
}

void Audio::FadingChannel::ResumeCurrentClip(float fadeInSeconds) {
  if (!isPlaying) source.Play();
  isPlaying = true;
  // If a fade was interrupted, return to full volume.
  if (volume >= 1) return;
  if (IsInstant(fadeInSeconds)) {
    SetVolume(1);
  } else {
    StartFade(Fade::In, fadeInSeconds);
  }
}

void Audio::FadingChannel::Stop(float fadeSeconds) {
  isStopPending = false;
  StopFade();
  if (IsInstant(fadeSeconds)) {
    RemoveCurrentClip();
  } else {
    StartFade(Fade::Out, fadeSeconds);
  }
}

void Audio::FadingChannel::OnStateStart() {
  const bool isFadingToSilence = fade == Fade::Out && !nextClip;
  if (isFadingToSilence) return;
  StopFade();
  isStopPending = isPlaying;
}

// Stops the clip, but keeps it in the channel: if the story plays it again later, it continues at its
// previous volume instead of fading in.
void Audio::FadingChannel::ApplyPendingStop() {
  if (!isStopPending) return;
  source.Stop();
  isPlaying = false;
  isStopPending = false;
}

// Advances the fade-in or fade-out by one frame.
void Audio::FadingChannel::UpdateFade(float seconds) {
  if (fade == Fade::Out && volume <= 0) OnFadeOutFinished();  // may start to fade in the next clip
  if (fade == Fade::In && volume >= 1) StopFade();

  if (fade == Fade::Out) {
    SetVolume(volume - seconds / fadeDuration);
  } else if (fade == Fade::In) {
    SetVolume(volume + seconds / fadeDuration);
  }
}

void Audio::FadingChannel::OnFadeOutFinished() {
  RemoveCurrentClip();
  if (!nextClip) return StopFade();
  StartClip(std::move(nextClip));
  StartFade(Fade::In, fadeDuration);
}

std::string Audio::FadingChannel::ClipName() const {
  const auto clip = source.Clip();
  return clip ? clip->Name() : "";
}

void Audio::FadingChannel::StartFade(Fade newFade, float durationSeconds) {
  fade = newFade;
  fadeDuration = durationSeconds;
  nextClip.reset();
}

void Audio::FadingChannel::SetVolume(float newVolume) {
  volume = std::clamp(newVolume, 0.0f, 1.0f);
  source.SetVolume(volume * volume * volume);
}

void Audio::FadingChannel::StartClip(AudioClip::Pointer clip) {
  source.SetClip(std::move(clip));
  source.Play();
  isPlaying = true;
}

void Audio::FadingChannel::RemoveCurrentClip() {
  source.Stop();
  source.SetClip(nullptr);
  isPlaying = false;
}

}  // namespace Plotvane
