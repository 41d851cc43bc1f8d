#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "records/Stories.h"
#include "story/DramaData.h"

namespace Plotvane::Demo {

/// A story as its compiler leaves it in "package": manifests, and files named by the MD5 of their content. It
/// is looked at anew each time, as its writer may publish another version at any moment.
struct StoryFiles {
  struct File {
    std::filesystem::path path;
    std::string name, hash;
    std::int32_t sizeKb = 0;
  };
  std::filesystem::path folder;
  /// Where the server offers them, without a slash at the end.
  std::string url;
  /// 32 characters that a client has to show for every file; empty when none is needed.
  std::string key;

  std::optional<File> FindByName(std::string_view name) const;
  std::optional<File> FindByHash(std::string_view hash) const;
  /// The story of which that file is the table of contents.
  std::optional<Drama::DramaData> ReadStory(const File& manifest) const;
  Records::ResourceFileEntry Describe(const File& file) const;
};

}  // namespace Plotvane::Demo
