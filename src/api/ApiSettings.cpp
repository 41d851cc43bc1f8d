#include "api/ApiSettings.h"

#include "base/JsonRecords.h"
#include "base/Log.h"
#include "platform/files/Files.h"

namespace Plotvane {

/// Reads the URLs of the game's server, and the credentials for it, from a JSON file. Returns nothing if the
/// file is invalid or has unencrypted URLs.
std::optional<ApiSettings> ApiSettings::Load(const std::filesystem::path& file) {
  auto settings = ReadJson<ApiSettings>(AsText(Files::Read(file).value_or(Bytes())));
  if (!settings) {
    Log::Error("Unable to read the server settings " + file.string());
    return std::nullopt;
  }
  // Without encryption, others could read the name and password of the player's account.
  const bool isEncrypted =
      settings->apiUrl.starts_with("https://") && settings->tokenUrl.starts_with("https://");
  if (!isEncrypted) {
    Log::Error("The server settings " + file.string() + " must have URLs that begin with https://");
    return std::nullopt;
  }
  if (!settings->certificateAuthority.empty()) {
    settings->certificateAuthority = file.parent_path() / settings->certificateAuthority;
  }
  return settings;
}

}  // namespace Plotvane
