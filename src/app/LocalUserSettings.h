#pragma once

#include <optional>
#include <string>

#include "platform/files/LocalFileStore.h"
#include "story/PlaybackSettings.h"

namespace Plotvane {

/// What the player prefers on this device, kept in a file.
struct LocalUserSettings : PlaybackSettings {
  /// Its title, as in "Русский"; none until one is chosen.
  std::optional<std::string> language;
  /// Unix seconds.
  int lastAskedForReviewTime = 0;
  bool userReviewedAsPerfect = false;

  /// The defaults when there is no such file. The store must outlive the settings.
  static LocalUserSettings Read(const LocalFileStore& files, const std::string& path);
  /// To where they were read from, without holding up the caller.
  void Write() const;

  using Base = PlaybackSettings;
  static constexpr auto Fields() {
    return Members(Field{"language", &LocalUserSettings::language},
                   Field{"lastAskedForReviewTime", &LocalUserSettings::lastAskedForReviewTime},
                   Field{"userReviewedAsPerfect", &LocalUserSettings::userReviewedAsPerfect});
  }

 private:
  const LocalFileStore* files = nullptr;
  std::string path;
};

}  // namespace Plotvane
