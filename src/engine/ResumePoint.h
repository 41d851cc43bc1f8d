#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

#include "engine/CommandList.h"

namespace Plotvane {

/// A command of a state at which a reader goes on, and how he came there, as far as the state and the
/// variables of a save tell.
struct ResumePoint {
  using ConditionTest = std::function<bool(const std::string& condition)>;

  /// No command is empty.
  ResumePoint(const CommandList& commands, const std::string& commandID, const ConditionTest& holds);

  /// Numbers of the timeline's segments, from the first one to the command's own.
  std::vector<std::size_t> way;
  /// What the variables of a save hold already: the assignments in all that was read until it was saved.
  CommandList assignments;
};

}  // namespace Plotvane
