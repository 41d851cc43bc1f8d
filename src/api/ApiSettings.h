#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// URLs of the server and the application's credentials. Read from a file that ships with the application.
struct ApiSettings {
  std::string apiUrl;
  std::string tokenUrl;
  std::string clientId;
  std::string clientSecret;
  /// Identifies the application and its story on the server.
  std::string packageName;
  /// Bundle of trusted CA certificates, relative to the folder of the settings file. If empty, the system's
  /// certificates are used.
  std::string certificateAuthority;

  static constexpr auto Fields =
      Members(Field{"apiUrl", &ApiSettings::apiUrl}, Field{"tokenUrl", &ApiSettings::tokenUrl},
              Field{"clientId", &ApiSettings::clientId}, Field{"clientSecret", &ApiSettings::clientSecret},
              Field{"packageName", &ApiSettings::packageName},
              Field{"certificateAuthority", &ApiSettings::certificateAuthority});

  /// Logs an error and returns nothing if the file can't be read or a URL doesn't use HTTPS.
  static std::optional<ApiSettings> Load(const std::filesystem::path& file);
};

}  // namespace Plotvane
