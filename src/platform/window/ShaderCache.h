#pragma once

#include <filesystem>

namespace Plotvane {

/// Makes the Mesa graphics drivers cache compiled shaders in `folder`, unless the user has chosen another
/// folder. Disables the cache if there isn't enough disk space: Mesa would crash when writing to it.
///
/// Sets environment variables, so it must be called before other threads run and before a window is opened.
void PrepareShaderCache(const std::filesystem::path& folder);

}  // namespace Plotvane
