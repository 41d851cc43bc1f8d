#pragma once

#include <filesystem>

#include "services/CrashReportMetadata.h"

namespace Plotvane::BuildInfo {

/// Returns the path of the file with the build's id and commit. The build writes it next to the executable.
std::filesystem::path GetFilePath();
/// Adds the build's id and commit to the log and to crash reports. Does nothing if the file is missing.
void Initialize(const std::filesystem::path& file, CrashReportMetadata& crashData);

}  // namespace Plotvane::BuildInfo
