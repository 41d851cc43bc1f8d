#pragma once

#include <filesystem>

namespace Plotvane::Demo {

/// By which a client knows the server of this machine.
struct Certificate {
  std::filesystem::path file, key;

  /// That of the folder, which is made once and has no end. Throws std::runtime_error when the folder can't
  /// be written.
  static Certificate In(const std::filesystem::path& folder);
};

}  // namespace Plotvane::Demo
