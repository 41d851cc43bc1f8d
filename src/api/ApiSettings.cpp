#include "api/ApiSettings.h"

#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

std::optional<ApiSettings> ApiSettings::Load(const std::filesystem::path& file) {
  auto settings = ReadJson<ApiSettings>(AsText(Files::Read(file).value_or(Bytes())));
  // Name and password of the player's account go to these addresses.
  if (!settings || !settings->apiUrl.starts_with("https://") || !settings->tokenUrl.starts_with("https://")) {
    Log::Error(file.string() + " can't be read, or its addresses are not encrypted ones");
    return std::nullopt;
  }
  if (!settings->certificateAuthority.empty()) {
    settings->certificateAuthority = file.parent_path() / settings->certificateAuthority;
  }
  return settings;
}

}  // namespace Plotvane
