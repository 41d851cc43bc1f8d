#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Fields.h"
#include "base/Random.h"
#include "storage/Record.h"

namespace Plotvane {

/// What happens at one moment of a state. Modules recognise commands by their type, derived types included.
struct Command : Record {
  /// Unique within the chapter: jumps name a command, or a state, by it.
  std::string id = NewId();
  /// Seconds from the start of the state.
  float startTime = 0;

  /// The states and commands to which it may lead, in the order of its fields.
  virtual std::vector<std::optional<std::string>> Targets() const { return {}; }

  static std::string NewId() { return NewGuid(); }
  static constexpr auto Fields() {
    return Members(Field{"id", &Command::id}, Field{"startTime", &Command::startTime});
  }
};

using CommandPtr = std::shared_ptr<Command>;

/// A command that is rewritten into others before its state is prepared.
struct MetaCommand : Command {};

/// A command that waits for the player.
struct InteractiveCommand : Command {};

/// A command that may hold an older form of its data.
struct LegacyCommand {
  virtual ~LegacyCommand() = default;
  /// Brings the data into today's form.
  virtual void LegacyFix() = 0;
};

}  // namespace Plotvane
