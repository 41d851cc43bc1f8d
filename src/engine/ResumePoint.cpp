#include "engine/ResumePoint.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <queue>
#include <unordered_map>

#include "story/commands/General.h"
#include "story/commands/UI.h"

namespace Plotvane {

namespace {

/// From one segment of a state to another.
struct Step {
  std::size_t from, to;
  /// Nothing speaks against it. The variables may have changed since a condition was tested.
  bool isLikely = true;
};
/// Those that begin in each segment.
using Steps = std::vector<std::vector<Step>>;
using Places = std::unordered_map<std::string, std::size_t>;

/// Whether the reader's place is saved when the story goes on from the command to that target: all but a
/// branch is his decision.
bool SavesPlace(const Command& command, const std::string& target) {
  const auto targets = command.Targets();
  return !Commands::IsBranch(command) && std::ranges::find(targets, target) != targets.end();
}

/// In which segment of the timeline each command stands: only a jump leads on behind a branch, and behind
/// what waits for the reader. Options let the clock run.
std::vector<std::size_t> SegmentsOf(const CommandList& commands) {
  std::vector<std::size_t> segments;
  std::size_t segment = 0;
  for (const CommandPtr& command : commands) {
    segments.push_back(segment);
    const bool waits = dynamic_cast<const InteractiveCommand*>(command.get()) &&
                       !dynamic_cast<const Commands::UI::Choice*>(command.get());
    if (waits || Commands::IsBranch(*command)) ++segment;
  }
  return segments;
}

Steps FindSteps(const CommandList& commands, const std::vector<std::size_t>& segmentOf, const Places& places,
                const ResumePoint::ConditionTest& holds) {
  Steps steps(segmentOf.back() + 2);
  for (std::size_t i = 0; i < commands.size(); ++i) {
    const Command& command = *commands[i];
    const std::size_t from = segmentOf[i];
    if (dynamic_cast<const Commands::UI::Popup*>(&command)) steps[from].push_back({from, from + 1});
    const auto* branch = dynamic_cast<const Commands::Condition*>(&command);
    const bool isTrue = branch && holds(branch->condition);
    for (const auto& target : command.Targets()) {
      const auto place = target ? places.find(*target) : places.end();
      if (place == places.end()) continue;
      const bool isLikely = !branch || target == (isTrue ? branch->nextID : branch->elseID);
      steps[from].push_back({from, place->second, isLikely});
    }
  }
  return steps;
}

/// The shortest likely way to a goal, or else one with as few unlikely steps as need be. It is empty when
/// nothing leads there, or only what passes the segment that is to be left out.
std::vector<std::size_t> FindWay(const Steps& steps, const std::vector<bool>& isGoal,
                                 std::optional<std::size_t> leftOut) {
  std::vector<std::optional<std::size_t>> cameFrom(steps.size());
  std::queue<Step> likely, others;
  likely.push({0, 0});
  while (!(likely.empty() && others.empty())) {
    std::queue<Step>& queue = likely.empty() ? others : likely;
    const Step step = queue.front();
    queue.pop();
    if (cameFrom[step.to]) continue;
    cameFrom[step.to] = step.from;
    if (isGoal[step.to]) {
      std::vector<std::size_t> way{step.to};
      while (way.back() != 0) way.push_back(*cameFrom[way.back()]);
      std::ranges::reverse(way);
      return way;
    }
    for (const Step& next : steps[step.to]) {
      if (next.to != leftOut) (next.isLikely ? likely : others).push(next);
    }
  }
  return {};
}

}  // namespace

ResumePoint::ResumePoint(const CommandList& commands, const std::string& commandID,
                         const ConditionTest& holds) {
  const std::vector<std::size_t> segmentOf = SegmentsOf(commands);
  Places places;
  for (std::size_t i = 0; i < commands.size(); ++i) places.emplace(commands[i]->id, segmentOf[i]);
  const auto place = places.find(commandID);
  if (place == places.end()) return;
  const std::size_t own = place->second;
  const Steps steps = FindSteps(commands, segmentOf, places, holds);

  // All places are saved where the reader decides to go there, but for the end of a chapter: that is saved
  // when it is reached.
  std::vector<bool> isGoal(steps.size());
  for (std::size_t i = 0; i < commands.size(); ++i) {
    if (SavesPlace(*commands[i], commandID)) isGoal[segmentOf[i]] = true;
  }
  const bool wasReached = std::ranges::find(isGoal, true) == isGoal.end();
  if (wasReached) isGoal[own] = true;

  std::vector<std::size_t> read = FindWay(steps, isGoal, wasReached ? std::nullopt : std::optional(own));
  // Only what lies behind the place leads there: it was read before.
  if (read.empty()) read = FindWay(steps, isGoal, {});
  if (read.empty()) {
    read.resize(wasReached ? own + 1 : own);
    std::iota(read.begin(), read.end(), 0);
  }
  way.assign(read.begin(), std::ranges::find(read, own));
  way.push_back(own);

  std::vector<bool> isRead(steps.size());
  for (const std::size_t segment : read) isRead[segment] = true;
  bool isBehind = false;
  for (std::size_t i = 0; i < commands.size(); ++i) {
    isBehind = isBehind || (wasReached && commands[i]->id == commandID);
    if (!isRead[segmentOf[i]] || (isBehind && segmentOf[i] == own)) continue;
    if (dynamic_cast<const Commands::Expression*>(commands[i].get())) assignments.push_back(commands[i]);
  }
}

}  // namespace Plotvane
