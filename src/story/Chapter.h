#pragma once

#include <string>
#include <vector>

#include "story/Command.h"

namespace Plotvane {

/// A chapter as it plays. It starts with its first state.
struct Chapter {
  /// What is prepared and played in one go.
  struct CommandState {
    std::string id = NewGuid();
    /// Holds null where a file has something that is no command.
    std::vector<CommandPtr> commands;

    static constexpr auto Fields() {
      return Members(Field{"id", &CommandState::id}, Field{"commands", &CommandState::commands});
    }
  };

  std::string id = NewGuid();
  std::vector<CommandState> states;

  static constexpr auto Fields() {
    return Members(Field{"id", &Chapter::id}, Field{"states", &Chapter::states});
  }
};

}  // namespace Plotvane
