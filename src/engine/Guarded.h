#pragma once

#include <exception>
#include <string>

#include "base/Log.h"

namespace Plotvane {

/// Runs a part of the story that others wrote: what it throws goes to the log and the story goes on.
template <class Call>
void Guarded(const char* what, Call&& call) {
  try {
    call();
  } catch (const std::exception& error) {
    Log::Error(std::string("Story ") + what + " failed: " + error.what());
  }
}

}  // namespace Plotvane
