#pragma once

#include <cstdint>

namespace Plotvane {

/// The server's verdict on a batch, and what the client itself finds wrong with a call.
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
