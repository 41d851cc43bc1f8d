#pragma once

#include <optional>
#include <string>

#include "engine/CommandList.h"

namespace Plotvane::CommandListRewriter {

/// The commands of a state as they are prepared: old forms brought up to date, empty entries left out, and
/// every `Content` line taken apart. Its text appears where its beat begins, right after the wait before it;
/// at the line's own time and under its own id the story waits for the reader. The last wait leads to
/// `nextStateID`.
CommandList Rewrite(const CommandList& commands, const std::optional<std::string>& nextStateID);

}  // namespace Plotvane::CommandListRewriter
