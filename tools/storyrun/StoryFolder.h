#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "storage/RecordTypes.h"
#include "story/DramaData.h"

/// A story as its compiler leaves it: "drama.dat" and "products.txt" of a folder.
struct StoryFolder {
  Plotvane::Drama::DramaData drama;
  /// Rubies, by the names under which options are bought.
  std::map<std::string, int> prices;

  /// None when there is no story in it.
  static std::optional<StoryFolder> Read(const std::filesystem::path& folder,
                                         const Plotvane::RecordTypes& types);
};
