#include "resources/FileSystemResourceProvider.h"

#include "base/Assets.h"
#include "platform/files/Files.h"

namespace Plotvane {

FileSystemResourceProvider::FileSystemResourceProvider(std::filesystem::path rootPath)
    : rootPath(std::move(rootPath)) {}

FileSystemResourceProvider::FileSystemResourceProvider() : FileSystemResourceProvider(AssetPath("")) {}

void FileSystemResourceProvider::LoadDataImplementation(const std::string& path,
                                                        const BytesCallback& onLoaded) {
  const auto file = TryGetPathImplementation(path);
  onLoaded(file ? Files::Read(*file) : std::nullopt);
}

/// Lists the files in a folder and its subfolders. Removes the folder's path from the results.
std::optional<std::vector<std::string>> FileSystemResourceProvider::ListImplementation(
    const std::string& subPath) {
  const auto folder = Files::ResolveInside(rootPath, subPath);
  const auto files = folder ? Files::ListRecursively(*folder) : std::nullopt;
  if (!files) return std::nullopt;
  std::vector<std::string> names;
  for (const std::filesystem::path& file : *files)
    names.push_back(file.native().substr(folder->native().size()));
  return names;
}

std::optional<PathOrUrl> FileSystemResourceProvider::TryGetPathImplementation(
    const std::string& resourcePath) {
  const auto file = Files::ResolveInside(rootPath, resourcePath);
  std::error_code ignoredError;
  if (!file || !std::filesystem::is_regular_file(*file, ignoredError)) return std::nullopt;
  return file->native();
}

}  // namespace Plotvane
