/*
 * Describes what the interface shows and what it asks of the player. Commands that involve the
 * player's response derive from `InteractiveCommand`, while `Text` and `HideText` are plain
 * commands. If the response selects the next state, `GetJumpTargets` returns the candidates.
 */
#pragma once

#include <optional>
#include <string>

#include "story/Command.h"

namespace Plotvane::Commands::UI {

struct Text : Command {
  std::string speaker;
  std::string text;
  bool disableTyping = false;

  using Base = Command;
  static constexpr auto Fields = Members(Field{"speaker", &Text::speaker}, Field{"text", &Text::text},
                                         Field{"disableTyping", &Text::disableTyping});
};

struct HideText : Command {};

/// Waits for a tap, then jumps to `nextID`.
struct WaitInput : InteractiveCommand {
  std::optional<std::string> nextID;

  // The target is returned even if it has no value, as a jump without a target leads to the
  // chapter's first state.
  JumpTargets GetJumpTargets() const override { return {nextID}; }

  using Base = InteractiveCommand;
  static constexpr auto Fields = Members(Field{"nextID", &WaitInput::nextID});
};

/// One option of a choice.
struct Choice : InteractiveCommand {
  /// The option is only offered if this condition is true or empty.
  std::string condition;
  std::optional<std::string> nextID;
  std::string text;
  /// Identifies the option in purchases and analytics.
  std::string purchaseID;

  // Each option is a command of its own, so a choice among three options consists of three
  // commands, each with one target.
  JumpTargets GetJumpTargets() const override { return {nextID}; }

  using Base = InteractiveCommand;
  static constexpr auto Fields =
      Members(Field{"condition", &Choice::condition}, Field{"nextID", &Choice::nextID},
              Property{"text", &Choice::text}, Property{"purchaseID", &Choice::purchaseID});
};

/// An option that costs rubies.
struct PremiumChoice : Choice {};

struct Popup : InteractiveCommand {
  std::string title;
  std::string text;

  using Base = InteractiveCommand;
  static constexpr auto Fields = Members(Field{"title", &Popup::title}, Field{"text", &Popup::text});
};

struct PopupYesNo : InteractiveCommand {
  std::string title;
  std::string text;
  std::optional<std::string> nextYesID;
  std::optional<std::string> nextNoID;

  // Both outcomes are returned, whichever button the player presses later. `Popup` has no targets
  // of its own.
  JumpTargets GetJumpTargets() const override { return {nextYesID, nextNoID}; }

  using Base = InteractiveCommand;
  static constexpr auto Fields =
      Members(Field{"title", &PopupYesNo::title}, Field{"text", &PopupYesNo::text},
              Field{"nextYesID", &PopupYesNo::nextYesID}, Field{"nextNoID", &PopupYesNo::nextNoID});
};

struct ChapterEnd : InteractiveCommand {};

// `chapterId` refers to a chapter and not to a state, so it isn't returned as a jump target. Code
// that follows `GetJumpTargets` doesn't see this exit.
struct JumpToChapter : InteractiveCommand {
  std::string chapterId;

  using Base = InteractiveCommand;
  static constexpr auto Fields = Members(Field{"chapterId", &JumpToChapter::chapterId});
};

struct EpisodeEnd : InteractiveCommand {};

}  // namespace Plotvane::Commands::UI
