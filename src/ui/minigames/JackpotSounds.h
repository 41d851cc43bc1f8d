#pragma once

#include <string>
#include <vector>

#include "platform/audio/AudioMixer.h"
#include "platform/files/Settings.h"

namespace Plotvane {

/// What is heard of the jackpot. The player's choice of sound or silence is kept.
class JackpotSounds {
 public:
  JackpotSounds(AudioMixer& mixer, Settings& settings)
      : settings(settings), bgmSource(mixer), sfxSource(mixer) {}

  /// The machine is there, as loud as the player left it.
  void Open();
  void Close();

  /// The music begins, or everything falls silent.
  void SetSound(bool on);
  bool IsOn() const { return isOn; }
  /// Over whatever sounds already.
  void PlaySFX(const std::string& name);

 private:
  void Load();

  Settings& settings;
  AudioSource bgmSource, sfxSource;
  std::vector<AudioClip::Pointer> sfx;
  bool isOn = false;
};

}  // namespace Plotvane
