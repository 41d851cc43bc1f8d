#pragma once

#include <optional>
#include <string>

#include "story/Command.h"

/// Commands that control the flow of a story. A jump without a target leads to the chapter's first state.
namespace Plotvane::Commands {

struct Jump : Command {
  std::optional<std::string> nextID;

  JumpTargets GetJumpTargets() const override { return {nextID}; }

  using Base = Command;
  static constexpr auto Fields = Members(Field{"nextID", &Jump::nextID});
};

/// Changes a story variable.
struct Expression : Command {
  std::string expression;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"expression", &Expression::expression});
};

/// Jumps to `nextID` if the condition is true, otherwise to `elseID`.
struct Condition : Command {
  std::string condition;
  std::optional<std::string> nextID;
  std::optional<std::string> elseID;

  JumpTargets GetJumpTargets() const override { return {nextID, elseID}; }

  using Base = Command;
  static constexpr auto Fields =
      Members(Field{"condition", &Condition::condition}, Field{"nextID", &Condition::nextID},
              Field{"elseID", &Condition::elseID});
};

/// Whether the command jumps without waiting for the player.
inline bool IsBranch(const Command& command) {
  return dynamic_cast<const Jump*>(&command) || dynamic_cast<const Condition*>(&command);
}

/// A line of the story. Before playback, it is replaced by a `UI::Text`, which shows the line, and a
/// `UI::WaitInput`, which waits for a tap.
struct Content : MetaCommand {
  std::string speaker;
  std::string text;

  using Base = MetaCommand;
  static constexpr auto Fields = Members(Field{"speaker", &Content::speaker}, Field{"text", &Content::text});
};

}  // namespace Plotvane::Commands
