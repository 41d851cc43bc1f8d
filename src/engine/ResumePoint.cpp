#include "engine/ResumePoint.h"

#include <algorithm>

#include "story/commands/General.h"
#include "story/commands/UI.h"

namespace Plotvane {

CommandList AssignmentsBefore(const CommandList& commands, const std::string& commandID) {
  // A save is made when the reader passes a wait or picks an option, and names the command to which that
  // leads; only the end of a chapter is saved under its own id.
  auto leadsThere = [&](const CommandPtr& command) {
    if (auto* wait = dynamic_cast<const Commands::UI::WaitInput*>(command.get()))
      return wait->nextID == commandID;
    if (auto* choice = dynamic_cast<const Commands::UI::Choice*>(command.get()))
      return choice->nextID == commandID;
    return false;
  };
  auto end = std::find_if(commands.rbegin(), commands.rend(), leadsThere).base();
  if (end == commands.begin()) end = std::ranges::find(commands, commandID, &Command::id);

  CommandList result;
  std::copy_if(commands.begin(), end, std::back_inserter(result), [](const CommandPtr& command) {
    return dynamic_cast<const Commands::Expression*>(command.get()) != nullptr;
  });
  return result;
}

}  // namespace Plotvane
