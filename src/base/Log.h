#pragma once

#include <functional>
#include <string_view>

namespace Plotvane::Log {

enum class Level { Info, Warning, Error };

void Info(std::string_view message);
void Warning(std::string_view message);
void Error(std::string_view message);

using Sink = std::function<void(Level level, std::string_view message)>;

/// Sends all messages to `sink` from now on and returns the previous sink. An empty sink selects the standard
/// error stream. A sink is called on the thread that logs the message, but never on two threads at once.
Sink SetSink(Sink sink);

}  // namespace Plotvane::Log
