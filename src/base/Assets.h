#pragma once

#include <filesystem>
#include <string_view>

namespace Plotvane {

/// Where a file that ships with the program lies, by its path below `assets/`.
std::filesystem::path AssetPath(std::string_view path);

}  // namespace Plotvane
