#pragma once

#include <filesystem>

#include "services/CrashReportMetadata.h"

namespace Plotvane::BuildInfo {

/// Where the build leaves its text: beside the program.
std::filesystem::path File();
/// Tells the log and crash reports which build runs. Without the text nothing is told.
void Initialize(const std::filesystem::path& file, CrashReportMetadata& crashData);

}  // namespace Plotvane::BuildInfo
