#include "base/Assets.h"

namespace Plotvane {
namespace {

/// An installed program has its assets in a folder near the program file. A program in a build folder uses
/// the assets of the source folder.
std::filesystem::path FindAssetsFolder() {
  std::error_code error;
  const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
  if (error) return ASSETS_FOLDER;
  for (const char* relativePath : {"assets", "../share/plotvane/assets"}) {
    const auto folder = program.parent_path() / relativePath;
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
