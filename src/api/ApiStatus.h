#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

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

/// The number that the server wrote as text; none unless the whole text is one.
inline std::optional<std::int32_t> ParseNumber(std::string_view text) {
  std::int32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return number;
}

}  // namespace Plotvane
