#include "DeadEnds.h"

#include <algorithm>
#include <map>
#include <set>

#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

/// Ids of states, each with the ids of the states to which it leads.
using StateLinks = std::map<std::string, std::set<std::string>>;

template <class... CommandTypes>
bool HasAny(const Chapter::CommandState& state) {
  return std::ranges::any_of(state.commands, [](const CommandPtr& command) {
    return (dynamic_cast<const CommandTypes*>(command.get()) || ...);
  });
}

/// Returns the ids of all states to which a state can lead. `next` is the state that follows in the chapter,
/// or null for the last one.
std::set<std::string> GetNextStates(const Chapter& chapter, const Chapter::CommandState& state,
                                    const Chapter::CommandState* next) {
  std::set<std::string> ids;
  for (const CommandPtr& command : state.commands) {
    for (const std::string& target : command->GetJumpTargets().ids) {
      // Targets can also be commands of the same state.
      const bool isState = std::ranges::count(chapter.states, target, &Chapter::CommandState::id) > 0;
      if (isState) ids.insert(target);
    }
  }
  // After dialogue at the end of a state, a tap continues with the next one, even if objects can be tapped
  // too.
  const bool endsWithDialogue =
      dynamic_cast<const Commands::Content*>(state.commands.back().get()) != nullptr;
  if (endsWithDialogue && next) ids.insert(next->id);
  return ids;
}

/// Returns the states from which no path leads to a state for which `isExit` is true.
///
/// Starts with all states that aren't exits themselves, and removes those that lead out of the remaining set
/// until none does.
template <class Predicate>
StateLinks FindStatesWithoutExit(const Chapter& chapter, const Predicate& isExit) {
  StateLinks trapped;
  for (std::size_t i = 0; i < chapter.states.size(); ++i) {
    const Chapter::CommandState& state = chapter.states[i];
    const Chapter::CommandState* const next =
        i + 1 < chapter.states.size() ? &chapter.states[i + 1] : nullptr;
    if (!isExit(state)) trapped[state.id] = GetNextStates(chapter, state, next);
  }
  const auto leadsOut = [&](const StateLinks::value_type& state) {
    return std::ranges::any_of(state.second, [&](const std::string& id) { return !trapped.contains(id); });
  };
  std::size_t removedCount = 0;
  do {
    removedCount = std::erase_if(trapped, leadsOut);
  } while (removedCount > 0);
  return trapped;
}

}  // namespace

void CheckEndlessLoops(const Chapter& chapter, const Script& script) {
  const StateLinks trapped = FindStatesWithoutExit(chapter, [](const Chapter::CommandState& state) {
    return HasAny<InteractiveCommand, Commands::Content, Commands::Scene2D::SetObjectClickable>(state);
  });
  for (const Section& part : script.sections) {
    if (!trapped.contains(chapter.id + "." + part.name)) continue;
    script.LocateErrors(part.lines.front(), [&] {
      throw StoryError("infinite loop: from \"" + part.name +
                       "\", the story only reaches parts with nothing to read or do");
    });
  }
}

const Section* FindPartWithoutEnd(const Chapter& chapter, const Script& script) {
  const StateLinks trapped = FindStatesWithoutExit(chapter, [](const Chapter::CommandState& state) {
    return HasAny<Commands::UI::ChapterEnd, Commands::UI::JumpToChapter>(state);
  });
  for (const Section& part : script.sections) {
    if (trapped.contains(chapter.id + "." + part.name)) return &part;
  }
  return nullptr;
}

}  // namespace Plotvane::Compile
