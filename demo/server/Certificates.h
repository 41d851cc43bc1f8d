#pragma once

#include <ctime>
#include <filesystem>

namespace Plotvane::Demo {

struct Certificates {
  /// What a client has to trust.
  std::filesystem::path authority;
  std::filesystem::path server, serverKey;

  /// The authority stays in the folder for as long as it is valid: one that was made while the clock was
  /// wrong may not be. The server's certificate for this machine is new each time. Throws std::runtime_error
  /// when the folder can't be written.
  static Certificates Prepare(const std::filesystem::path& folder, std::time_t now);
};

}  // namespace Plotvane::Demo
