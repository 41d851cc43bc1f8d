#pragma once

#include <cstdint>

namespace Plotvane {

/// Result of a request. The server sends the values up to `Maintenance`. The client adds the last two.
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
