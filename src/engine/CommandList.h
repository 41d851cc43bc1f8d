#pragma once

#include <vector>

#include "story/Command.h"

namespace Plotvane {

using CommandList = std::vector<CommandPtr>;

}  // namespace Plotvane
