#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "storage/RecordTypes.h"
#include "story/DramaData.h"

/// Contents of a folder that compile-story has written: "drama.dat" and "products.txt".
struct StoryFolder {
  Plotvane::Drama::DramaData drama;
  /// Price in rubies of each premium option, by purchase id.
  std::map<std::string, int> prices;

  /// Returns no value if "drama.dat" is missing, corrupt or without episodes.
  static std::optional<StoryFolder> Read(const std::filesystem::path& folder,
                                         const Plotvane::RecordTypes& types);
};
