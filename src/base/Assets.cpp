#include "base/Assets.h"

namespace Plotvane {
namespace {

/// Finds the folder with the images, texts and other files that ship with the program. Installed programs
/// search for it relative to the executable. Programs in a build folder use the source tree.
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
