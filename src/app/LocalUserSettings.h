#pragma once

#include <optional>
#include <string>

#include "platform/files/LocalFileStore.h"
#include "story/PlaybackSettings.h"

namespace Plotvane {

/// The player's settings on this device, stored in a file.
struct LocalUserSettings : PlaybackSettings {
  /// Name of the language, such as "Русский". Empty until the player has chosen one.
  std::optional<std::string> language;
  /// Time of the last call of `MenuController::ShowReview`, in Unix seconds.
  int lastAskedForReviewTime = 0;
  /// Whether the player gave five stars when last asked for a review.
  bool userReviewedAsPerfect = false;

  /// Returns the default settings if the file is missing or corrupt. `files` must outlive the settings.
  static LocalUserSettings Read(const LocalFileStore& files, const std::string& path);
  /// Writes the settings asynchronously to the file from which they were read.
  void Write() const;

  using Base = PlaybackSettings;
  static constexpr auto Fields =
      Members(Field{"language", &LocalUserSettings::language},
              Field{"lastAskedForReviewTime", &LocalUserSettings::lastAskedForReviewTime},
              Field{"userReviewedAsPerfect", &LocalUserSettings::userReviewedAsPerfect});

 private:
  const LocalFileStore* files = nullptr;
  std::string path;
};

}  // namespace Plotvane
