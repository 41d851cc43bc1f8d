#pragma once

#include <optional>
#include <string>

#include "engine/CommandList.h"

namespace Plotvane::CommandListRewriter {

/// Converts the commands of a state, as stored in the chapter file, into those that modules handle:
/// - legacy commands are updated to the current format,
/// - null entries are removed,
/// - each `Content` line is split into a `UI::Text` and a `UI::WaitInput`.
///
/// The text appears together with the first command after the previous wait for the player. The
/// `UI::WaitInput` has the id and the start time of the `Content` line. It jumps to the next command or,
/// after the last one, to `nextStateID`.
CommandList Rewrite(const CommandList& commands, const std::optional<std::string>& nextStateID);

}  // namespace Plotvane::CommandListRewriter
