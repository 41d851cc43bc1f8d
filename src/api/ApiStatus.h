#pragma once

#include <cstdint>

namespace Plotvane {

/// Result of a request. The values up to `Maintenance` come from the server. The last two are set by the
/// client.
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
