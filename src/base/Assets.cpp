#include "base/Assets.h"

namespace Plotvane {
namespace {

/// Finds the folder of the images, texts and other files that ship with the program. An installed program has
/// it near its executable. An executable in a build folder uses the one in the source folder.
std::filesystem::path FindAssetsFolder() {
  std::error_code error;
  const auto executable = std::filesystem::read_symlink("/proc/self/exe", error);
  if (error) return ASSETS_FOLDER;
  for (const char* relativePath : {"assets", "../share/plotvane/assets"}) {
    const auto folder = executable.parent_path() / relativePath;
    if (std::filesystem::is_directory(folder, error)) return folder;
  }
  return ASSETS_FOLDER;
}

}  // namespace

std::filesystem::path AssetPath(std::string_view path) {
  static const std::filesystem::path folder = FindAssetsFolder();
  return folder / path;
}

}  // namespace Plotvane
