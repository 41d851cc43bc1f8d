#pragma once

#include "base/Fields.h"

namespace Plotvane {

/// How the player likes to read.
struct PlaybackSettings {
  /// 0 to 1, like the next two.
  float mainVolume = 1;
  float textBackgroundAlpha = 0.6f;
  float autoModeSpeed = 0.5f;
  /// Texts are typed out.
  bool textAnimation = true;

  static constexpr auto Fields() {
    return Members(Field{"mainVolume", &PlaybackSettings::mainVolume},
                   Field{"textBackgroundAlpha", &PlaybackSettings::textBackgroundAlpha},
                   Field{"autoModeSpeed", &PlaybackSettings::autoModeSpeed},
                   Field{"textAnimation", &PlaybackSettings::textAnimation});
  }
};

}  // namespace Plotvane
