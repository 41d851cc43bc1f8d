#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "records/Stories.h"
#include "story/DramaData.h"

namespace Plotvane::Demo {

/// The files of a story that the server hands out, known by the MD5 of their content.
struct StoryFiles {
  struct File {
    std::filesystem::path path;
    std::string name, hash;
    std::int32_t sizeKb = 0;
  };
  std::vector<File> files;
  /// Where the server offers them, without a slash at the end.
  std::string url;
  /// 32 characters that a client has to show for every file; empty when none is needed.
  std::string key;

  /// Reads all files below the folder.
  void Add(const std::filesystem::path& folder);

  const File* FindByName(std::string_view name) const;
  const File* FindByHash(std::string_view hash) const;
  /// The story of which that file is the table of contents.
  std::optional<Drama::DramaData> ReadStory(const File& manifest) const;
  Records::ResourceFileEntry Describe(const File& file) const;
};

}  // namespace Plotvane::Demo
