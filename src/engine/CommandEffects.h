#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <type_traits>
#include <typeindex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/CommandTimeline.h"
#include "resources/LoadableResource.h"
#include "story/Command.h"

namespace Plotvane {

/// What a module does for each kind of command. It says so once, in its constructor; `Apply` puts the effect
/// of a command on a timeline.
class CommandEffects {
 public:
  /// Jumps fire what lies on their way, so that the scene comes to look as if all of it had played. Not every
  /// command may act then.
  enum class When {
    /// Whenever the clock or a jump passes it.
    Passed,
    /// Not in a part of the story that a jump leaves out: the branch that was not taken.
    Read,
    /// Only where the story goes on from there.
    Reached,
    /// The first time that it is read since its state was prepared.
    Once,
  };
  /// Whether the clock stops behind the command until something jumps on. What waits for the reader is an
  /// `InteractiveCommand`, too: the lines behind it and saved places go by that.
  enum class Then { GoOn, Wait };

  /// What an effect may need besides its command.
  struct Moment {
    IResources& resources;
    /// Seconds by which the clock has passed the command's time.
    float late;
  };

  /// `effect` receives the command and, if it wants one, the moment. Kinds are tried in the order in which
  /// they were named, derived ones included.
  template <class Kind, class Effect>
  CommandEffects& On(When when, Effect effect, Then then = Then::GoOn) {
    return Place<Kind>(
        [=](CommandTimeline& timeline, const std::shared_ptr<Kind>& command, IResources& resources) {
          const auto act = [=, &timeline, &resources, ran = false](float late) mutable {
            if (!IsDue(when, timeline) || std::exchange(ran, when == When::Once)) return;
            if constexpr (std::is_invocable_v<Effect, Kind&>) {
              effect(*command);
            } else {
              effect(*command, Moment{resources, late});
            }
          };
          timeline.AddEvent(command->id, command->startTime, act);
          if (then == Then::Wait) timeline.AddSegment();
        });
  }

  /// For a command that is more than one event: `place` puts it all on the timeline.
  template <class Kind, class Placing>
  CommandEffects& Place(Placing place) {
    entries.push_back({[](const Command& command) { return dynamic_cast<const Kind*>(&command) != nullptr; },
                       [=](CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
                         place(timeline, std::dynamic_pointer_cast<Kind>(command), resources);
                       }});
    return *this;
  }

  /// Whether the command is of a known kind.
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const {
    const Command& given = *command;
    const auto [found, isNew] = known.try_emplace(typeid(given), entries.size());
    if (isNew) {
      const auto first =
          std::ranges::find_if(entries, [&](const Entry& entry) { return entry.isKind(given); });
      found->second = static_cast<std::size_t>(first - entries.begin());
    }
    if (found->second == entries.size()) return false;
    entries[found->second].place(timeline, command, resources);
    return true;
  }

 private:
  struct Entry {
    bool (*isKind)(const Command&);
    std::function<void(CommandTimeline&, const CommandPtr&, IResources&)> place;
  };

  static bool IsDue(When when, const CommandTimeline& timeline) {
    if (when == When::Read || when == When::Once) return !timeline.IsSkipping();
    return when != When::Reached || !timeline.IsPassing();
  }

  std::vector<Entry> entries;
  /// Which entry is for a type of command; their number for none. Long states hold thousands of commands, and
  /// every module is offered each.
  mutable std::unordered_map<std::type_index, std::size_t> known;
};

}  // namespace Plotvane
