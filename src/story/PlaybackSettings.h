#pragma once

#include "base/Fields.h"

namespace Plotvane {

/// The player's settings for the playback of stories.
struct PlaybackSettings {
  // Volume, opacity and speed are in the range 0 to 1.
  float mainVolume = 1;
  float textBackgroundAlpha = 0.6f;
  float autoModeSpeed = 0.5f;

  /// Whether texts appear letter by letter.
  bool textAnimation = true;

  static constexpr auto Fields = Members(Field{"mainVolume", &PlaybackSettings::mainVolume},
                                         Field{"textBackgroundAlpha", &PlaybackSettings::textBackgroundAlpha},
                                         Field{"autoModeSpeed", &PlaybackSettings::autoModeSpeed},
                                         Field{"textAnimation", &PlaybackSettings::textAnimation});
};

}  // namespace Plotvane
