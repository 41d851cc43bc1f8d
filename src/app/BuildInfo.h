#pragma once

#include <filesystem>

#include "services/CrashReportMetadata.h"

namespace Plotvane::BuildInfo {

/// The file that the build writes next to the executable.
std::filesystem::path File();
/// Adds the build's id and commit to the log and to crash reports. Does nothing if the file is missing.
void Initialize(const std::filesystem::path& file, CrashReportMetadata& crashData);

}  // namespace Plotvane::BuildInfo
