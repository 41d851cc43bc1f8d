#include "base/Log.h"

#include <cstdio>
#include <mutex>
#include <utility>

namespace Plotvane::Log {
namespace {

std::recursive_mutex mutex;
Sink current;

void Write(Level level, std::string_view message) {
  std::lock_guard lock(mutex);
  if (current) {
    current(level, message);
    return;
  }
  const char* prefix = level == Level::Error ? "error: " : level == Level::Warning ? "warning: " : "";
  std::fprintf(stderr, "%s%.*s\n", prefix, static_cast<int>(message.size()), message.data());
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
  std::lock_guard lock(mutex);
  return std::exchange(current, std::move(sink));
}

}  // namespace Plotvane::Log
