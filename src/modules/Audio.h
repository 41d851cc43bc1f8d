#pragma once

#include <functional>
#include <string>

#include "engine/CommandEffects.h"
#include "engine/Module.h"
#include "media/Media.h"

namespace Plotvane {

/// The sound of a story: music and ambience as loops that fade and go on from state to state when the next
/// one names them again, effects and voices played once.
class Audio : public Engine::Module, public Engine::PlaybackSettingsListener, public Engine::Resettable {
 public:
  Audio(Engine& engine, Media& media);

  /// Called when the player changes the main volume. Videos need it, as they have a mixer of their own.
  std::function<void(float volume)> onMainVolumeChanged;

  void SetActive(bool active) override;
  void PrepareResources(const CommandList& commands, IResourceRequests& requests) override;
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }
  void OnStateStart(CommandTimeline& timeline, const CommandList& commands, IResources& resources) override;
  void UpdateModule(CommandTimeline& timeline, float seconds) override;
  void ApplyPlaybackSettings(const PlaybackSettings& settings) override;
  void Reset() override;

  /// One loop. Fade times are in seconds; very short ones act at once.
  class FadingChannel {
   public:
    explicit FadingChannel(AudioMixer& mixer) : source(mixer) { source.SetLoop(true); }

    /// A clip of the name that sounds already goes on. Another one takes over: first the old one fades, then
    /// the new one comes up, each in half the time. No clip ends what sounds.
    void Play(AudioClip::Pointer clip, float fadeTime);
    void Stop(float fadeTime);
    /// What sounds now ends with this frame, unless it is played again before. A fade to silence goes on.
    void OnStateStart();
    /// Once per frame, with the time that it took.
    void Update(float seconds);
    void SetPaused(bool paused) { source.SetPaused(paused); }
    /// Empty when no clip is there.
    std::string ClipName() const;

   private:
    enum class Fade { None, In, Out };

    void Begin(Fade newFade, float time);
    void SetLevel(float newLevel);
    void Start(AudioClip::Pointer clip);
    void End();

    AudioSource source;
    Fade fade = Fade::None;
    float fadeTime = 0;
    AudioClip::Pointer next;  // comes up when the fade to silence is through
    float level = 1;          // of loudness as it is felt: the volume is its cube
    bool isPlaying = false;
    bool stopPending = false;
  };

 private:
  Engine& engine;
  Media& media;
  FadingChannel ambient, music;
  AudioSource sounds, voices;
  CommandEffects effects;
};

}  // namespace Plotvane
