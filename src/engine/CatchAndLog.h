#pragma once

#include <exception>
#include <string>

#include "base/Log.h"

namespace Plotvane {

/// Calls a callback and logs any exception that it throws, so that a faulty story command can't stop the
/// story. `what` names the callback in the log.
template <class Callback>
void CatchAndLog(const char* what, Callback&& callback) {
  try {
    callback();
  } catch (const std::exception& error) {
    Log::Error(std::string("Story ") + what + " failed: " + error.what());
  }
}

}  // namespace Plotvane
