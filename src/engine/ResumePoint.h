#pragma once

#include <string>

#include "engine/CommandList.h"

namespace Plotvane {

/// The assignments of a state that the variables of a save already hold when the save's position is
/// `commandID`. They must not run again when the state is replayed up to there.
CommandList AssignmentsBefore(const CommandList& commands, const std::string& commandID);

}  // namespace Plotvane
