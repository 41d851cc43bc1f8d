#include "ui/minigames/JackpotSounds.h"

#include <algorithm>

#include "base/Assets.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

constexpr const char* MuteSetting = "jackpot.mute";
constexpr const char* EffectNames[] = {"click001", "click002", "click003", "charge001",
                                       "win001",   "win003",   "coins001", "chest001"};

/// Returns an empty buffer if the file is missing, so that decoding fails as it does for a corrupt file.
Bytes ReadSoundFile(const std::string& name) {
  return Files::Read(AssetPath("jackpot/" + name + ".ogg")).value_or(Bytes());
}

void LogMissingSound(const std::string& error) {
  Log::Error("Unable to load a sound of the jackpot: " + error);
}

}  // namespace

void JackpotSounds::LoadMusic() {
  std::string error;
  const auto clip = AudioClip::CreateStreamed(ReadSoundFile("music"), AudioFormat::OggVorbis, "music", error);
  if (!clip) LogMissingSound(error);
  musicSource.SetClip(clip);
  musicSource.SetLoop(true);
}

// Loads the sound effects. Logs and skips missing files.
void JackpotSounds::LoadEffects() {
  for (const std::string name : EffectNames) {
    std::string error;
    const auto clip = AudioClip::Decode(ReadSoundFile(name), AudioFormat::OggVorbis, name, error);
    if (clip) {
      effects.push_back(clip);
    } else {
      LogMissingSound(error);
    }
  }
}

void JackpotSounds::StartMusicUnlessMuted() {
  if (!musicSource.Clip()) LoadMusic();
  if (effects.empty()) LoadEffects();
  const bool isMuted = settings.GetInt(MuteSetting) == 1;
  SetEnabled(!isMuted);
}

void JackpotSounds::StopAll() {
  musicSource.Stop();
  effectSource.Stop();
}

void JackpotSounds::SetEnabled(bool enabled) {
  isEnabled = enabled;
  if (isEnabled) {
    musicSource.Play();
  } else {
    StopAll();
  }
  settings.SetInt(MuteSetting, isEnabled ? 0 : 1);
  settings.FlushAsync();
}

void JackpotSounds::PlaySFX(const std::string& name) {
  const auto clip = std::ranges::find(effects, name, &AudioClip::Name);
  if (isEnabled && clip != effects.end()) effectSource.PlayOnce(*clip);
}

}  // namespace Plotvane
