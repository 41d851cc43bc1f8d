#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

#include "engine/CommandList.h"

namespace Plotvane {

/// How a reader has come to a command of a state, as far as the state and the variables of a save tell.
struct WayTo {
  using ConditionTest = std::function<bool(const std::string& condition)>;

  /// No command is empty.
  WayTo(const CommandList& commands, const std::string& commandID, const ConditionTest& holds);

  /// Numbers of the timeline's segments, from the first one to the command's own.
  std::vector<std::size_t> segments;
  /// What the variables of a save hold already: the assignments in all that was read until it was saved.
  CommandList assignments;
};

}  // namespace Plotvane
