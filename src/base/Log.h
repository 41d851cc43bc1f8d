#pragma once

#include <functional>
#include <string_view>

namespace Plotvane::Log {

enum class Level { Info, Warning, Error };

void Info(std::string_view message);
void Warning(std::string_view message);
void Error(std::string_view message);

using Sink = std::function<void(Level, std::string_view)>;

/// Sends all messages to `sink` instead of the standard error stream; an empty one restores that.
/// Returns the sink that was there. Messages may come from any thread, one at a time.
Sink SetSink(Sink sink);

}  // namespace Plotvane::Log
