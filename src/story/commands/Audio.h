/*
 * Describes, as plain data, when ambient sound, music, effects and voices start and stop. A struct
 * that adds members lists just those in `Fields` and names its parent in `Base`, where the
 * inherited ones are found.
 */
#pragma once

#include <string>

#include "story/Command.h"

/// Commands for music and sounds. Every `fadeTime` is in seconds.
namespace Plotvane::Commands::Audio {

struct PlayCommand : Command {
  /// Path of the sound file.
  std::string name;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"name", &PlayCommand::name});
};

struct PlayAmbient : PlayCommand {
  float fadeTime = 0;

  using Base = PlayCommand;
  static constexpr auto Fields = Members(Field{"fadeTime", &PlayAmbient::fadeTime});
};

struct StopAmbient : Command {
  float fadeTime = 0;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"fadeTime", &StopAmbient::fadeTime});
};

struct PlayBGM : PlayCommand {
  float fadeTime = 0;

  using Base = PlayCommand;
  static constexpr auto Fields = Members(Field{"fadeTime", &PlayBGM::fadeTime});
};

struct StopBGM : Command {
  float fadeTime = 0;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"fadeTime", &StopBGM::fadeTime});
};

struct PlaySFX : PlayCommand {};
// Derives from `PlayCommand` although it stops sounds, so a `dynamic_cast` to `PlayCommand`
// succeeds for it too. Test for this type before handling play commands in general.
struct StopAllSFX : PlayCommand {};
struct PlayVoice : PlayCommand {};
struct StopAllVoices : PlayCommand {};

}  // namespace Plotvane::Commands::Audio
