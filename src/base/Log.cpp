/*
 * Passes messages of every level through one locked function, which hands them to the installed
 * sink or, without one, prints them to standard error.
 */
#include "base/Log.h"

#include <cstdio>
#include <mutex>
#include <utility>

#include "base/Utf.h"

namespace Plotvane::Log {
namespace {

/// Recursive, so that a sink may write to the log itself.
std::recursive_mutex mutex;
Sink currentSink;

const char* PrefixOf(Level level) {
  switch (level) {
    case Level::Error:
      return "error: ";
    case Level::Warning:
      return "warning: ";
    case Level::Info:
      break;
  }
  return "";
}

void Write(Level level, std::string_view message) {
  std::lock_guard lock(mutex);
  if (currentSink) {
    currentSink(level, message);
  } else {
    // A sink gets the raw message; only this output is filtered. Null characters are replaced too,
    // so `%s` can't cut the text short.
    std::fprintf(stderr, "%s%s\n", PrefixOf(level), ReplaceControlCharacters(message).c_str());
  }
}

}  // namespace

void Info(std::string_view message) {
  Write(Level::Info, message);
}
void Warning(std::string_view message) {
  Write(Level::Warning, message);
}
void Error(std::string_view message) {
  Write(Level::Error, message);
}

Sink SetSink(Sink sink) {
  // Waits for a sink that is running on another thread.
  std::lock_guard lock(mutex);
  return std::exchange(currentSink, std::move(sink));
}

}  // namespace Plotvane::Log
