#include "ui/minigames/JackpotSounds.h"

#include <algorithm>

#include "base/Assets.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {
namespace {

constexpr const char* MuteSetting = "jackpot.mute";
constexpr const char* Effects[] = {"click001", "click002", "click003", "charge001",
                                   "win001",   "win003",   "coins001", "chest001"};

std::string FileOf(const std::string& name) {
  return "jackpot/" + name + ".ogg";
}

}  // namespace

void JackpotSounds::Load() {
  std::string error;
  const auto keep = [&error](AudioClip::Pointer clip) {
    if (!clip) Log::Error("A sound of the jackpot is missing: " + error);
    return clip;
  };
  if (!bgmSource.Clip()) {
    bgmSource.SetClip(
        keep(AudioClip::Stream(AssetPath(FileOf("music")), AudioFormat::OggVorbis, "music", error)));
    bgmSource.SetLoop(true);
  }
  if (!sfx.empty()) return;
  for (const std::string name : Effects) {
    auto file = Files::Read(AssetPath(FileOf(name)));
    if (auto clip =
            keep(AudioClip::Decode(std::move(file).value_or(Bytes()), AudioFormat::OggVorbis, name, error)))
      sfx.push_back(std::move(clip));
  }
}

void JackpotSounds::Open() {
  Load();
  SetSound(settings.GetInt(MuteSetting) != 1);
}

void JackpotSounds::Close() {
  bgmSource.Stop();
  sfxSource.Stop();
}

void JackpotSounds::SetSound(bool on) {
  isOn = on;
  if (isOn) {
    bgmSource.Play();
  } else {
    Close();
  }
  settings.SetInt(MuteSetting, isOn ? 0 : 1);
  settings.FlushAsync();
}

void JackpotSounds::PlaySFX(const std::string& name) {
  const auto clip = std::ranges::find(sfx, name, &AudioClip::Name);
  if (isOn && clip != sfx.end()) sfxSource.PlayOnce(*clip);
}

}  // namespace Plotvane
