#pragma once

#include <filesystem>

namespace Plotvane::Demo {

struct Certificates {
  /// What a client has to trust.
  std::filesystem::path authority;
  std::filesystem::path server, serverKey;

  /// The authority is made once and stays in the folder; the server's certificate for this machine is new
  /// each time. Throws std::runtime_error when the folder can't be written.
  static Certificates Prepare(const std::filesystem::path& folder);
};

}  // namespace Plotvane::Demo
