#pragma once

#include <string>
#include <vector>

#include "story/Command.h"

namespace Plotvane {

/// The content of a chapter. Playing starts with the first state.
struct Chapter {
  /// A section of a chapter that is prepared and played as a whole.
  struct CommandState {
    std::string id = NewGuid();
    /// Contains null for each record in the file that isn't a command.
    std::vector<CommandPtr> commands;

    static constexpr auto Fields =
        Members(Field{"id", &CommandState::id}, Field{"commands", &CommandState::commands});
  };

  std::string id = NewGuid();
  std::vector<CommandState> states;

  static constexpr auto Fields = Members(Field{"id", &Chapter::id}, Field{"states", &Chapter::states});
};

}  // namespace Plotvane
