#include "app/BuildInfo.h"

#include <nlohmann/json.hpp>

#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane::BuildInfo {

std::filesystem::path GetFilePath() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error).parent_path() / "build-info";
}

// Reads the build's id and commit from a JSON file, and adds them to the log and to crash reports.
void Initialize(const std::filesystem::path& file, CrashReportMetadata& crashData) {
  const auto text = Files::Read(file);
  if (!text) return;
  try {
    const auto info = nlohmann::json::parse(*text);
    const std::string id = info.at("buildID"), commit = info.at("gitCommit"), date = info.at("date");
    crashData.SetValue("buildID", id);
    crashData.SetValue("gitCommit", commit);
    Log::Info("BuildInfo: " + id + " commit " + commit + " date " + date);
  } catch (const nlohmann::json::exception&) {
    crashData.SetValue("buildID", "unknown");
    Log::Info("BuildInfo: unknown");
  }
}

}  // namespace Plotvane::BuildInfo
