#pragma once

#include <map>
#include <optional>
#include <string>

namespace Plotvane {

/// A link that opens the game, such as "game://referrer?referrer=a%20friend".
struct DeepLink {
  /// Decoded query parameters by name. A parameter without "=" has no value.
  using Parameters = std::map<std::string, std::optional<std::string>>;

  std::string host;
  Parameters query;

  /// Returns nothing if the link is malformed or has duplicate parameters.
  static std::optional<DeepLink> Parse(const std::string& link);
};

}  // namespace Plotvane
