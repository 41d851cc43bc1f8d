#pragma once

#include <cstdint>

namespace Plotvane {

/// Result of a request. The server can send the values up to `Maintenance`. Only the client sets the others.
enum class ApiStatus : std::int32_t {
  Ok = 1,
  Error = 2,
  ForceUpdate = 3,
  AuthFailed = 4,
  Maintenance = 100,
  ConnectionFailed = 126,
  BadResponse = 127,
};

}  // namespace Plotvane
