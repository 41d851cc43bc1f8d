#pragma once

#include <filesystem>

namespace Plotvane::Demo {

/// Self-signed TLS certificate of the local server.
struct Certificate {
  std::filesystem::path file, key;

  /// Returns the folder's certificate. Creates one that never expires if the folder has none. Throws
  /// std::runtime_error if the folder can't be written.
  static Certificate LoadOrCreate(const std::filesystem::path& folder);
};

}  // namespace Plotvane::Demo
