#pragma once

#include <functional>
#include <string>

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "media/Media.h"

namespace Plotvane {

/// Plays a story's audio: music and ambience as loops that fade in and out, sound effects and voices once.
///
/// A loop continues without interruption in the next state if that state plays the same clip at its start.
class Audio : public Engine::Module, public Engine::PlaybackSettingsListener, public Engine::Resettable {
 public:
  Audio(Engine& engine, Media& media);

  /// Called when the main volume is set. Videos need it because they have their own mixer.
  std::function<void(float volume)> onMainVolumeChanged;

  void SetActive(bool active) override;
  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;
  void ApplyPlaybackSettings(const PlaybackSettings& settings) override;
  void Reset() override;

  /// Plays one looping clip at a time. Fade times are in seconds; very short ones are treated as 0.
  class FadingChannel {
   public:
    explicit FadingChannel(AudioMixer& mixer) : source(mixer) { source.SetLoop(true); }

    /// Plays a clip, or nothing if `clip` is null. The previous clip fades out in the first half of
    /// `fadeSeconds`, and the new one fades in during the second half. If both clips have the same name, the
    /// previous one continues and returns to full volume.
    void Play(AudioClip::Pointer clip, float fadeSeconds);
    void Stop(float fadeSeconds);
    /// Must be called when a state of the story starts. The next `ApplyPendingStop` then stops the clip,
    /// unless the new state has played it again. If the clip is already fading out to silence, the fade
    /// continues instead.
    void OnStateStart();
    /// Must be called once per frame, after the story's commands have run.
    void ApplyPendingStop();
    /// Must be called once per frame with the elapsed time.
    void UpdateFade(float seconds);
    void SetPaused(bool paused) { source.SetPaused(paused); }
    /// Returns an empty string if the channel has no clip.
    std::string ClipName() const;

   private:
    enum class Fade { None, In, Out };

    void FadeTo(AudioClip::Pointer newClip, float fadeSeconds);
    void SwitchToReloadedClip(AudioClip::Pointer reloadedClip);
    void ResumeCurrentClip(float fadeInSeconds);
    void StartClip(AudioClip::Pointer clip);
    void RemoveCurrentClip();
    /// Replaces the current fade. Discards the clip that was to follow it.
    void StartFade(Fade newFade, float durationSeconds);
    void StopFade() { StartFade(Fade::None, 0); }
    /// Removes the faded clip and starts the next one, if any.
    void OnFadeOutFinished();
    void SetVolume(float newVolume);

    AudioSource source;
    Fade fade = Fade::None;
    float fadeDuration = 0;
    /// Starts when the current clip has faded out.
    AudioClip::Pointer nextClip;
    /// From 0 (silence) to 1. `source` gets the cube of this value, so that fades sound even.
    float volume = 1;
    bool isPlaying = false;
    /// See `OnStateStart`.
    bool isStopPending = false;
  };

 private:
  void RegisterLoopCommands();
  void RegisterSoundCommands();

  Engine& engine;
  Media& media;
  FadingChannel ambient, music;
  AudioSource sounds, voices;
  CommandEffects effects;
};

}  // namespace Plotvane
