#pragma once

#include <filesystem>
#include <optional>

#include "story/DramaLoader.h"

/// Detects changes to the layout file of the scene that is being shown.
class LayoutWatcher {
 public:
  LayoutWatcher(std::filesystem::path file, const Plotvane::RecordTypes& types);

  /// Returns the new layout once after each change. Call this every frame: the file is checked a few times
  /// per second. `now` is in seconds.
  std::optional<Plotvane::Drama::Scene2DData> PollChange(double now);

 private:
  std::filesystem::file_time_type ReadModificationTime() const;

  const std::filesystem::path file;
  const Plotvane::RecordTypes& types;
  /// Modification time of the version that was loaded last.
  std::filesystem::file_time_type loadedVersion;
  double nextCheck = 0;
};
