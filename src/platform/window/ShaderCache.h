#pragma once

#include <filesystem>

namespace Plotvane {

/// Has the driver keep compiled shaders in that folder, unless the user has named another. It changes a table
/// there as if it were memory, which would end the program once the disk is full: the table gets its room
/// now, or the driver keeps nothing. To be called before the first window opens and other threads run.
void PrepareShaderCache(const std::filesystem::path& folder);

}  // namespace Plotvane
