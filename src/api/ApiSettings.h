#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/Fields.h"

namespace Plotvane {

/// Where the server is and how this build is known to it. Ships with the program as a file.
struct ApiSettings {
  std::string apiUrl;
  std::string tokenUrl;
  std::string clientId;
  std::string clientSecret;
  /// The name under which the server knows the application and its story.
  std::string packageName;
  /// A file of trusted certificates, relative to the settings' own folder; empty for the system's.
  std::string certificateAuthority;

  static constexpr auto Fields() {
    return Members(Field{"apiUrl", &ApiSettings::apiUrl}, Field{"tokenUrl", &ApiSettings::tokenUrl},
                   Field{"clientId", &ApiSettings::clientId},
                   Field{"clientSecret", &ApiSettings::clientSecret},
                   Field{"packageName", &ApiSettings::packageName},
                   Field{"certificateAuthority", &ApiSettings::certificateAuthority});
  }

  /// None when the file can't be read or its addresses are not encrypted ones; the log says so.
  static std::optional<ApiSettings> Load(const std::filesystem::path& file);
};

}  // namespace Plotvane
