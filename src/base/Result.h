#pragma once

#include <string>

#include <tl/expected.hpp>

namespace Plotvane {

struct Failure {
  std::string message;
  /// Whether another part of the application, such as the maintenance dialog, has informed the player and
  /// decides what happens next. The caller must not show a message or retry.
  bool wasShownToPlayer = false;
  /// Whether the server may have processed the request, although no response arrived. Before a payment is
  /// retried, the balance must be checked.
  bool mayHaveBeenProcessed = false;
};

/// The result of an operation that can fail: a value or a Failure. In a coroutine,
/// `co_return tl::unexpected(result.error())` passes a failure on to the caller.
template <class T = void>
using Result = tl::expected<T, Failure>;

inline tl::unexpected<Failure> Fail(std::string message) {
  return tl::unexpected<Failure>({.message = std::move(message)});
}

/// Why an operation failed, as a text for the log or the player. Empty if the operation succeeded.
using ErrorMessage = std::string;

}  // namespace Plotvane
