#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// Addresses of the server, and how the application identifies itself there. Read from a file that ships with
/// the application.
struct ApiSettings {
  std::string apiUrl;
  std::string tokenUrl;
  std::string clientId;
  std::string clientSecret;
  /// Identifies the application and its story on the server.
  std::string packageName;
  /// File of trusted certificates, relative to the folder of the settings file. If empty, the system's
  /// certificates are used.
  std::string certificateAuthority;

  static constexpr auto Fields() {
    return Members(Field{"apiUrl", &ApiSettings::apiUrl}, Field{"tokenUrl", &ApiSettings::tokenUrl},
                   Field{"clientId", &ApiSettings::clientId},
                   Field{"clientSecret", &ApiSettings::clientSecret},
                   Field{"packageName", &ApiSettings::packageName},
                   Field{"certificateAuthority", &ApiSettings::certificateAuthority});
  }

  /// Logs an error and returns nothing if the file can't be read or an address doesn't use HTTPS.
  static std::optional<ApiSettings> Load(const std::filesystem::path& file);
};

}  // namespace Plotvane
