#include "engine/ResumePoint.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <queue>
#include <unordered_map>

#include "story/commands/General.h"
#include "story/commands/QTE.h"
#include "story/commands/UI.h"

namespace Plotvane {

namespace {

using Target = std::optional<std::string>;

/// Whether only a jump leads on behind the command.
bool ClosesSegment(const Command& command) {
  if (dynamic_cast<const Commands::Jump*>(&command) || dynamic_cast<const Commands::Condition*>(&command))
    return true;
  return dynamic_cast<const InteractiveCommand*>(&command) &&
         !dynamic_cast<const Commands::UI::Choice*>(&command);
}

/// Whether the reader's place is saved when the story goes on from the command to that target.
bool SavesPlace(const Command& command, const std::string& target) {
  if (auto* wait = dynamic_cast<const Commands::UI::WaitInput*>(&command)) return wait->nextID == target;
  if (auto* choice = dynamic_cast<const Commands::UI::Choice*>(&command)) return choice->nextID == target;
  auto* question = dynamic_cast<const Commands::UI::PopupYesNo*>(&command);
  return question && (question->nextYesID == target || question->nextNoID == target);
}

/// Calls `lead(target, isLikely)` for each place to which the command may lead.
template <class Lead>
void ForEachTarget(const Command& command, const WayTo::ConditionTest& holds, const Lead& lead) {
  if (auto* wait = dynamic_cast<const Commands::UI::WaitInput*>(&command)) {
    lead(wait->nextID, true);
  } else if (auto* choice = dynamic_cast<const Commands::UI::Choice*>(&command)) {
    lead(choice->nextID, true);
  } else if (auto* question = dynamic_cast<const Commands::UI::PopupYesNo*>(&command)) {
    lead(question->nextYesID, true);
    lead(question->nextNoID, true);
  } else if (auto* jump = dynamic_cast<const Commands::Jump*>(&command)) {
    lead(jump->nextID, true);
  } else if (auto* branch = dynamic_cast<const Commands::Condition*>(&command)) {
    const bool isTrue = holds(branch->condition);
    lead(branch->nextID, isTrue);
    lead(branch->elseID, !isTrue);
  } else if (auto* count = dynamic_cast<const Commands::QTE::Count*>(&command)) {
    lead(count->nextID, true);
    lead(count->failID, true);
  } else if (auto* rhythm = dynamic_cast<const Commands::QTE::Rythm*>(&command)) {
    lead(rhythm->nextID, true);
    lead(rhythm->failID, true);
  }
}

/// From one segment of a state to another.
struct Step {
  std::size_t from, to;
  /// Nothing speaks against it. The variables may have changed since a condition was tested.
  bool isLikely = true;
};
using Steps = std::vector<std::vector<Step>>;

/// In which segment each command stands.
std::vector<std::size_t> SegmentsOf(const CommandList& commands) {
  std::vector<std::size_t> segments;
  std::size_t segment = 0;
  for (const CommandPtr& command : commands) {
    segments.push_back(segment);
    if (command && ClosesSegment(*command)) ++segment;
  }
  return segments;
}

/// The steps that begin in each segment. The one to the saved place was saved itself.
Steps FindSteps(const CommandList& commands, const std::vector<std::size_t>& segmentOf,
                const std::unordered_map<std::string, std::size_t>& places, const std::string& saved,
                const WayTo::ConditionTest& holds) {
  const auto savesPlace = [&](const CommandPtr& command) { return command && SavesPlace(*command, saved); };
  const bool isSavedPlace = std::ranges::any_of(commands, savesPlace);
  const std::size_t own = places.at(saved);
  Steps steps(segmentOf.back() + 2);
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (!commands[i]) continue;
    const std::size_t from = segmentOf[i];
    const bool mayArrive = !isSavedPlace || savesPlace(commands[i]);
    const auto add = [&](std::size_t to, bool isLikely) {
      if (to != own || mayArrive) steps[from].push_back({from, to, isLikely});
    };
    if (dynamic_cast<const Commands::UI::Popup*>(commands[i].get())) add(from + 1, true);
    ForEachTarget(*commands[i], holds, [&](const Target& target, bool isLikely) {
      const auto place = target ? places.find(*target) : places.end();
      if (place != places.end()) add(place->second, isLikely);
    });
  }
  return steps;
}

/// The shortest likely way, or else one with as few unlikely steps as need be. All that lies before the
/// segment when nothing leads there.
std::vector<std::size_t> FindWay(const Steps& steps, std::size_t own) {
  std::vector<std::optional<std::size_t>> cameFrom(steps.size());
  std::queue<Step> likely, others;
  likely.push({0, 0});
  while (!cameFrom[own] && !(likely.empty() && others.empty())) {
    std::queue<Step>& queue = likely.empty() ? others : likely;
    const Step step = queue.front();
    queue.pop();
    if (cameFrom[step.to]) continue;
    cameFrom[step.to] = step.from;
    for (const Step& next : steps[step.to]) (next.isLikely ? likely : others).push(next);
  }
  std::vector<std::size_t> way;
  if (!cameFrom[own]) {
    way.resize(own + 1);
    std::iota(way.begin(), way.end(), 0);
    return way;
  }
  for (std::size_t at = own; at != 0; at = *cameFrom[at]) way.push_back(at);
  way.push_back(0);
  std::ranges::reverse(way);
  return way;
}

}  // namespace

WayTo::WayTo(const CommandList& commands, const std::string& commandID, const ConditionTest& holds) {
  const std::vector<std::size_t> segmentOf = SegmentsOf(commands);
  std::unordered_map<std::string, std::size_t> places;
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (commands[i]) places.emplace(commands[i]->id, segmentOf[i]);
  }
  const auto own = places.find(commandID);
  if (own == places.end()) return;
  segments = FindWay(FindSteps(commands, segmentOf, places, commandID, holds), own->second);

  // The end of a chapter is saved when it is reached, all other places before.
  const bool wasReached = std::ranges::none_of(
      commands, [&](const CommandPtr& command) { return command && SavesPlace(*command, commandID); });
  std::vector<bool> isPassed(segmentOf.back() + 1);
  for (const std::size_t segment : segments) isPassed[segment] = segment != own->second || wasReached;
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (wasReached && commands[i] && commands[i]->id == commandID) break;
    if (isPassed[segmentOf[i]] && dynamic_cast<const Commands::Expression*>(commands[i].get()))
      assignments.push_back(commands[i]);
  }
}

}  // namespace Plotvane
