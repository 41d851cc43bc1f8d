#include "Ways.h"

#include <algorithm>
#include <map>
#include <set>

#include "story/Commands.h"

namespace Plotvane::Compile {
namespace {

using Targets = std::set<std::string>;

/// Where a part leads that asks nothing of the reader; none when it does.
std::optional<Targets> WaysOfSilent(const Chapter::CommandState& state) {
  Targets ways;
  for (const CommandPtr& command : state.commands) {
    const Command* each = command.get();
    if (dynamic_cast<const InteractiveCommand*>(each) || dynamic_cast<const Commands::Content*>(each) ||
        dynamic_cast<const Commands::Scene2D::SetObjectClickable*>(each))
      return {};
    if (const auto* jump = dynamic_cast<const Commands::Jump*>(each)) ways = {*jump->nextID};
    if (const auto* fork = dynamic_cast<const Commands::Condition*>(each))
      ways = {*fork->nextID, *fork->elseID};
  }
  return ways;
}

}  // namespace

void CheckWays(const Chapter& chapter, const Script& script) {
  std::map<std::string, Targets> silent;
  for (auto state = chapter.states.begin(); state != chapter.states.end(); ++state) {
    std::optional<Targets> ways = WaysOfSilent(*state);
    if (ways && ways->empty() && state + 1 != chapter.states.end()) ways->insert((state + 1)->id);
    if (ways) silent[state->id] = *ways;
  }
  // Whoever can get out of them takes along all that lead there.
  const auto leadsOut = [&](const auto& part) {
    return std::ranges::any_of(part.second, [&](const std::string& way) { return !silent.contains(way); });
  };
  while (std::erase_if(silent, leadsOut) > 0) continue;
  for (const Section& section : script.sections) {
    if (!silent.contains(chapter.id + "." + section.name)) continue;
    script.At(section.lines.front(), [&] {
      throw Mistake("Nobody gets out of \"" + section.name +
                    "\": it leads only to parts without anything to read or do, and back");
    });
  }
}

}  // namespace Plotvane::Compile
