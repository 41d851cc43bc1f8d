#pragma once

#include <filesystem>
#include <optional>

#include "story/DramaLoader.h"

/// Notices when somebody changes the layout of a scene that is being shown.
class LayoutWatch {
 public:
  LayoutWatch(std::filesystem::path file, const Plotvane::RecordTypes& types);

  /// The layout, once for each change. Looks at the file a few times a second.
  std::optional<Plotvane::Drama::Scene2DData> Changed(double now);

 private:
  std::filesystem::file_time_type TimeOfFile() const;

  const std::filesystem::path file;
  const Plotvane::RecordTypes& types;
  std::filesystem::file_time_type known;
  double nextLook = 0;
};
