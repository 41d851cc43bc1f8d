#pragma once

#include <string>

#include <tl/expected.hpp>

namespace Plotvane {

/// Why something could not be done.
struct Failure {
  std::string message;
  /// Somebody else has told the reader already and holds what comes next, as the dialog of maintenance does:
  /// the flow ends here, without a message of its own and without another try.
  bool isTakenOver = false;
  /// It was asked for and may have been done: whoever pays for it looks at the balance before asking again.
  bool mayHaveHappened = false;
};

/// A value, or what went wrong. `co_return tl::unexpected(result.error())` passes a failure on.
template <class T = void>
using Result = tl::expected<T, Failure>;

inline tl::unexpected<Failure> Fail(std::string message) {
  return tl::unexpected<Failure>({.message = std::move(message)});
}

}  // namespace Plotvane
