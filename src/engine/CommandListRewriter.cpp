#include "engine/CommandListRewriter.h"

#include <memory>

#include "story/commands/General.h"
#include "story/commands/UI.h"

namespace Plotvane::CommandListRewriter {

CommandList Rewrite(const CommandList& commands, const std::optional<std::string>& nextStateID) {
  CommandList source;
  for (const CommandPtr& command : commands) {
    if (!command) continue;
    if (auto* legacy = dynamic_cast<LegacyCommand*>(command.get())) legacy->LegacyFix();
    source.push_back(command);
  }

  CommandList result;
  std::size_t beatStart = 0;
  for (std::size_t i = 0; i < source.size(); ++i) {
    const CommandPtr& command = source[i];
    auto* content = dynamic_cast<const Commands::Content*>(command.get());
    if (!content) {
      result.push_back(command);
      if (dynamic_cast<const InteractiveCommand*>(command.get())) beatStart = result.size();
      continue;
    }

    auto text = std::make_shared<Commands::UI::Text>();
    text->speaker = content->speaker;
    text->text = content->text;
    text->startTime = (beatStart < result.size() ? result[beatStart] : command)->startTime;
    result.insert(result.begin() + static_cast<std::ptrdiff_t>(beatStart), text);

    auto wait = std::make_shared<Commands::UI::WaitInput>();
    wait->id = content->id;
    wait->startTime = content->startTime;
    wait->nextID = i + 1 < source.size() ? source[i + 1]->id : nextStateID;
    result.push_back(wait);
    beatStart = result.size();
  }
  return result;
}

}  // namespace Plotvane::CommandListRewriter
