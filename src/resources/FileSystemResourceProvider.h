#pragma once

#include <filesystem>

#include "resources/ResourceProvider.h"

namespace Plotvane {

/// Reads files from a local folder. Callbacks are called synchronously. Files outside the folder can't be
/// read, not even with "..".
class FileSystemResourceProvider final : public ResourceProvider {
 public:
  explicit FileSystemResourceProvider(std::filesystem::path rootPath);
  /// Reads the files that ship with the program.
  FileSystemResourceProvider();

 protected:
  void LoadDataImplementation(const std::string& path, const BytesCallback& onLoaded) override;
  /// Lists the files of a folder before those of its subfolders. Each result is the part of the path after
  /// `subPath`: for the file "pics/a.png", "pics" gives "/a.png" and "pics/" gives "a.png".
  std::optional<std::vector<std::string>> ListImplementation(const std::string& subPath) override;
  std::optional<PathOrUrl> TryGetPathImplementation(const std::string& resourcePath) override;

 private:
  const std::filesystem::path rootPath;
};

}  // namespace Plotvane
