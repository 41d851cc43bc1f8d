#pragma once

#include <filesystem>

namespace Plotvane {

/// Makes the Mesa graphics drivers cache compiled shaders in `folder`, unless the user has chosen another
/// folder. Disables the cache if the disk is too full: Mesa would crash when it writes to it.
///
/// Sets environment variables, so it must be called before other threads run and before a window is opened.
void PrepareShaderCache(const std::filesystem::path& folder);

}  // namespace Plotvane
