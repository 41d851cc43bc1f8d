#include "base/Assets.h"

namespace Plotvane {
namespace {

std::filesystem::path FindFolder() {
  // An installed program has its assets beside it, one from the build tree uses those of the source.
  std::error_code error;
  const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
  if (error) return ASSETS_FOLDER;
  for (const char* place : {"assets", "../share/plotvane/assets"}) {
    const auto folder = program.parent_path() / place;
    if (std::filesystem::is_directory(folder, error)) return folder;
  }
  return ASSETS_FOLDER;
}

}  // namespace

std::filesystem::path AssetPath(std::string_view path) {
  static const std::filesystem::path folder = FindFolder();
  return folder / path;
}

}  // namespace Plotvane
