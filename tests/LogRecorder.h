#pragma once

#include <string>
#include <utility>
#include <vector>

#include "base/Log.h"

namespace Plotvane {

/// Redirects the log as long as the object exists.
class ScopedLogSink {
 public:
  explicit ScopedLogSink(Log::Sink sink) : previousSink(Log::SetSink(std::move(sink))) {}
  ~ScopedLogSink() { Log::SetSink(previousSink); }
  ScopedLogSink(const ScopedLogSink&) = delete;
  ScopedLogSink& operator=(const ScopedLogSink&) = delete;

 private:
  const Log::Sink previousSink;
};

/// Records the messages of the log as long as the object exists.
class LogRecorder {
 public:
  std::vector<std::string> messages;
  /// Only warnings and errors.
  std::vector<std::string> problems;

 private:
  const ScopedLogSink sink{[this](Log::Level level, std::string_view message) {
    messages.emplace_back(message);
    if (level != Log::Level::Info) problems.emplace_back(message);
  }};
};

}  // namespace Plotvane
