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

}  // namespace

WayTo::WayTo(const CommandList& commands, const std::string& commandID, const ConditionTest& holds) {
  std::vector<std::size_t> segmentOf;
  std::unordered_map<std::string, std::size_t> places;
  std::size_t segment = 0;
  for (const CommandPtr& command : commands) {
    segmentOf.push_back(segment);
    if (!command) continue;
    places.emplace(command->id, segment);
    if (ClosesSegment(*command)) ++segment;
  }
  const auto found = places.find(commandID);
  if (found == places.end()) return;
  const std::size_t own = found->second;

  struct Step {
    std::size_t from, to;
  };
  std::vector<std::vector<Step>> likely(segment + 1), others(segment + 1);
  const auto savesPlace = [&](const CommandPtr& command) { return command && SavesPlace(*command, commandID); };
  const bool isSavedPlace = std::ranges::any_of(commands, savesPlace);
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (!commands[i]) continue;
    const std::size_t from = segmentOf[i];
    const bool mayArrive = !isSavedPlace || savesPlace(commands[i]);
    const bool isPopup = dynamic_cast<const Commands::UI::Popup*>(commands[i].get());
    if (isPopup && (from + 1 != own || mayArrive)) likely[from].push_back({from, from + 1});
    ForEachTarget(*commands[i], holds, [&](const Target& target, bool isLikely) {
      const auto place = target ? places.find(*target) : places.end();
      if (place == places.end() || (place->second == own && !mayArrive)) return;
      (isLikely ? likely : others)[from].push_back({from, place->second});
    });
  }

  // Branches that the variables speak against are tried last: these may have changed since.
  std::vector<std::optional<std::size_t>> cameFrom(segment + 1);
  std::queue<Step> next, last;
  next.push({0, 0});
  while (!cameFrom[own] && !(next.empty() && last.empty())) {
    std::queue<Step>& queue = next.empty() ? last : next;
    const Step step = queue.front();
    queue.pop();
    if (cameFrom[step.to]) continue;
    cameFrom[step.to] = step.from;
    for (const Step& further : likely[step.to]) next.push(further);
    for (const Step& further : others[step.to]) last.push(further);
  }
  if (cameFrom[own]) {
    for (std::size_t at = own; at != 0; at = *cameFrom[at]) segments.push_back(at);
    segments.push_back(0);
    std::ranges::reverse(segments);
  } else {
    segments.resize(own + 1);
    std::iota(segments.begin(), segments.end(), 0);
  }

  std::vector<bool> isPassed(segment + 1);
  for (const std::size_t passed : segments) isPassed[passed] = passed != own;
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (isPassed[segmentOf[i]] && dynamic_cast<const Commands::Expression*>(commands[i].get()))
      assignments.push_back(commands[i]);
  }
}

}  // namespace Plotvane
