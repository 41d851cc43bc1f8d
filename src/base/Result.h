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
};

/// A value, or what went wrong. `co_return tl::unexpected(result.error())` passes a failure on.
template <class T = void>
using Result = tl::expected<T, Failure>;

inline tl::unexpected<Failure> Fail(std::string message) {
  return tl::unexpected<Failure>({std::move(message)});
}

}  // namespace Plotvane
