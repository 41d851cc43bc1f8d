#pragma once

#include <map>
#include <optional>
#include <string>

namespace Plotvane {

/// A link that opens the game: "game://referrer?referrer=a%20friend".
struct DeepLink {
  std::string host;
  /// Without escapes; none for a name without "=".
  std::map<std::string, std::optional<std::string>> query;

  /// None when it is no link or has a name twice.
  static std::optional<DeepLink> Read(const std::string& link);
};

}  // namespace Plotvane
