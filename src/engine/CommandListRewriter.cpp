#include "engine/CommandListRewriter.h"

#include <memory>

#include "story/commands/General.h"
#include "story/commands/UI.h"

namespace Plotvane::CommandListRewriter {
namespace {

/// Returns the commands without null entries, with legacy commands updated to the current format.
CommandList UpdateLegacyCommands(const CommandList& commands) {
  CommandList updated;
  for (const CommandPtr& command : commands) {
    if (!command) continue;
    if (auto* legacy = dynamic_cast<LegacyCommand*>(command.get())) legacy->LegacyFix();
    updated.push_back(command);
  }
  return updated;
}

CommandPtr MakeText(const Commands::Content& content, float startTime) {
  auto text = std::make_shared<Commands::UI::Text>();
  text->speaker = content.speaker;
  text->text = content.text;
  text->startTime = startTime;
  return text;
}

CommandPtr MakeWait(const Commands::Content& content, const std::optional<std::string>& nextID) {
  auto wait = std::make_shared<Commands::UI::WaitInput>();
  wait->id = content.id;
  wait->startTime = content.startTime;
  wait->nextID = nextID;
  return wait;
}

}  // namespace

// Splits each `Content` command, which is a line of the story, into two commands:
// - `Text` shows the line. It moves up to just after the previous wait for the player, so that the line is
//   already visible while the commands in between run.
// - `WaitInput` waits for a tap. It stays at the position of `Content`.
//
// Example: PlaySFX at 0 s and Content at 1 s become Text at 0 s, PlaySFX at 0 s and WaitInput at 1 s.
CommandList Rewrite(const CommandList& commands, const std::optional<std::string>& nextStateID) {
  const CommandList source = UpdateLegacyCommands(commands);
  CommandList result;
  // Index in `result` at which the next text is inserted: after the last command that waits for the player.
  std::size_t textIndex = 0;
  for (std::size_t i = 0; i < source.size(); ++i) {
    const CommandPtr& command = source[i];
    const auto* content = dynamic_cast<const Commands::Content*>(command.get());
    if (!content) {
      result.push_back(command);
      if (dynamic_cast<const InteractiveCommand*>(command.get())) textIndex = result.size();
      continue;
    }

    // Show the text together with the first command after the previous wait.
    const bool hasCommandSinceWait = textIndex < result.size();
    const float textTime = hasCommandSinceWait ? result[textIndex]->startTime : content->startTime;
    result.insert(result.begin() + static_cast<std::ptrdiff_t>(textIndex), MakeText(*content, textTime));
    const bool isLast = i + 1 == source.size();
    result.push_back(MakeWait(*content, isLast ? nextStateID : source[i + 1]->id));
    textIndex = result.size();
  }
  return result;
}

}  // namespace Plotvane::CommandListRewriter
