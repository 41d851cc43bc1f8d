#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "records/Stories.h"
#include "story/DramaData.h"

namespace Plotvane::Demo {

/// The folder "package" that compile-story writes: a manifest for each language, and files named by the MD5
/// of their content. Nothing is cached, because the writer may build another version at any time.
struct StoryFiles {
  struct File {
    std::filesystem::path path;
    std::string name, hash;
    std::int32_t sizeKb = 0;
  };
  std::filesystem::path folder;
  /// URL under which the server delivers the files, without a slash at the end.
  std::string url;
  /// 32 characters that clients must send to download a file. Empty if no key is needed.
  std::string key;

  std::optional<File> FindByName(std::string_view name) const;
  /// Returns no value if the file is missing or its content doesn't match the hash.
  std::optional<File> FindByHash(std::string_view hash) const;
  /// Reads the description of the story that the manifest refers to.
  std::optional<Drama::DramaData> ReadStory(const File& manifest) const;
  Records::ResourceFileEntry ToResourceEntry(const File& file) const;
};

}  // namespace Plotvane::Demo
