#pragma once

#include <filesystem>
#include <string_view>

namespace Plotvane {

/// Returns the full path of a file that ships with the program. `path` is relative to `assets/`.
std::filesystem::path AssetPath(std::string_view path);

}  // namespace Plotvane
