#pragma once

#include <optional>
#include <string>

#include "engine/CommandList.h"

namespace Plotvane::CommandListRewriter {

/// Converts the commands of a state, as stored in the chapter file, into those that modules handle:
/// - legacy commands are updated to the current format,
/// - null entries are removed,
/// - each `Content` line becomes a `UI::Text`, shown right after the previous wait, and a `UI::WaitInput`.
///   The wait takes over the line's id and start time, and jumps to the next command or, after the last one,
///   to `nextStateID`.
CommandList Rewrite(const CommandList& commands, const std::optional<std::string>& nextStateID);

}  // namespace Plotvane::CommandListRewriter
