#include "Ways.h"

#include <algorithm>
#include <map>
#include <set>

#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

/// Where each of some parts leads.
using Ways = std::map<std::string, std::set<std::string>>;

template <class... Kinds>
bool HasAny(const Chapter::CommandState& part) {
  return std::ranges::any_of(part.commands, [](const CommandPtr& command) {
    return (dynamic_cast<const Kinds*>(command.get()) || ...);
  });
}

/// Those of the parts that count from which no way leads to one that doesn't.
template <class Test>
Ways FindTraps(const Chapter& chapter, const Test& counts) {
  Ways traps;
  for (auto part = chapter.states.begin(); part != chapter.states.end(); ++part) {
    if (!counts(*part)) continue;
    std::set<std::string>& ways = traps[part->id];
    for (const CommandPtr& command : part->commands) {
      for (const auto& target : command->Targets()) {
        // Others are commands of the part itself.
        if (target && std::ranges::count(chapter.states, *target, &Chapter::CommandState::id) > 0)
          ways.insert(*target);
      }
    }
    // Behind a line a tap leads on, also past what can be touched.
    const bool goesOn = dynamic_cast<const Commands::Content*>(part->commands.back().get()) != nullptr;
    if (goesOn && part + 1 != chapter.states.end()) ways.insert((part + 1)->id);
  }
  // Whoever can get out of them takes along all that lead there.
  const auto leadsOut = [&](const auto& part) {
    return std::ranges::any_of(part.second, [&](const std::string& way) { return !traps.contains(way); });
  };
  while (std::erase_if(traps, leadsOut) > 0) continue;
  return traps;
}

}  // namespace

void CheckWays(const Chapter& chapter, const Script& script) {
  const Ways traps = FindTraps(chapter, [](const Chapter::CommandState& part) {
    return !HasAny<InteractiveCommand, Commands::Content, Commands::Scene2D::SetObjectClickable>(part);
  });
  for (const Section& section : script.sections) {
    if (!traps.contains(chapter.id + "." + section.name)) continue;
    script.At(section.lines.front(), [&] {
      throw Mistake("Nobody gets out of \"" + section.name +
                    "\": it leads only to parts without anything to read or do, and back");
    });
  }
}

const Section* FindEndless(const Chapter& chapter, const Script& script) {
  const Ways traps = FindTraps(chapter, [](const Chapter::CommandState& part) {
    return !HasAny<Commands::UI::ChapterEnd, Commands::UI::JumpToChapter>(part);
  });
  const auto isEndless = [&](const Section& part) { return traps.contains(chapter.id + "." + part.name); };
  const auto found = std::ranges::find_if(script.sections, isEndless);
  return found == script.sections.end() ? nullptr : &*found;
}

}  // namespace Plotvane::Compile
