#pragma once

#include <string>
#include <vector>

#include "platform/audio/AudioMixer.h"
#include "platform/files/Settings.h"

namespace Plotvane {

/// Music and sound effects of the jackpot. Whether the player has muted them is stored in the settings.
class JackpotSounds {
 public:
  JackpotSounds(AudioMixer& mixer, Settings& settings)
      : settings(settings), musicSource(mixer), effectSource(mixer) {}

  /// Loads the sounds on the first call. Starts the music unless the player has muted the jackpot.
  void StartMusicUnlessMuted();
  void StopAll();

  /// Starts the music or stops all sounds, and stores the player's choice in the settings.
  void SetEnabled(bool enabled);
  bool IsEnabled() const { return isEnabled; }
  /// Plays a sound effect without stopping the previous ones.
  void PlaySFX(const std::string& name);

 private:
  void LoadMusic();
  void LoadEffects();

  Settings& settings;
  AudioSource musicSource, effectSource;
  std::vector<AudioClip::Pointer> effects;
  bool isEnabled = false;
};

}  // namespace Plotvane
