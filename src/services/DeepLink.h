#pragma once

#include <map>
#include <optional>
#include <string>

namespace Plotvane {

/// A link that opens the game, such as "game://referrer?referrer=a%20friend".
struct DeepLink {
  std::string host;
  /// The decoded query parameters by name. A parameter without "=" has no value.
  std::map<std::string, std::optional<std::string>> query;

  /// Returns nothing if the link is malformed or has duplicate parameters.
  static std::optional<DeepLink> Read(const std::string& link);
};

}  // namespace Plotvane
