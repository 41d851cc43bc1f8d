#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "base/Random.h"
#include "storage/Record.h"

namespace Plotvane {

/// Where a command can jump.
struct JumpTargets {
  /// Ids of states and commands.
  std::vector<std::string> ids;
  /// Whether the story leaves at least one target of the command unset.
  bool hasUnsetTarget = false;

  JumpTargets(std::initializer_list<std::optional<std::string>> targets) {
    for (const std::optional<std::string>& target : targets) {
      if (target) {
        ids.push_back(*target);
      } else {
        hasUnsetTarget = true;
      }
    }
  }
};

/// An instruction that runs at a given time in a state. Modules register for a command type and also handle
/// the types derived from it.
struct Command : Record {
  /// Unique among the commands and states of the chapter, because jumps can target both.
  std::string id = NewId();
  /// Seconds from the start of the state.
  float startTime = 0;

  virtual JumpTargets GetJumpTargets() const { return {}; }

  static std::string NewId() { return NewGuid(); }
  static constexpr auto Fields = Members(Field{"id", &Command::id}, Field{"startTime", &Command::startTime});
};

using CommandPtr = std::shared_ptr<Command>;

/// A command that is replaced by simpler commands before its state is prepared.
struct MetaCommand : Command {};

/// A command that waits for the player's input.
struct InteractiveCommand : Command {};

/// A command whose data may have an outdated format.
struct LegacyCommand {
  virtual ~LegacyCommand() = default;
  /// Converts the data to the current format.
  virtual void LegacyFix() = 0;
};

}  // namespace Plotvane
