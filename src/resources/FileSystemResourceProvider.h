#pragma once

#include <filesystem>

#include "resources/ResourceProvider.h"

namespace Plotvane {

/// The files of one local folder, answered at once. Paths that lead out of the folder name nothing.
class FileSystemResourceProvider final : public ResourceProvider {
 public:
  explicit FileSystemResourceProvider(std::filesystem::path rootPath);
  /// Over the files that ship with the program.
  FileSystemResourceProvider();

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// All files at any depth, a folder's own before those of its sub-folders. A name keeps the slash that
  /// follows the listed folder, unless that folder was given with one.
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;
  std::optional<std::string> TryGetPathImplementation(const std::string& path) override;

 private:
  const std::filesystem::path rootPath;
};

}  // namespace Plotvane
