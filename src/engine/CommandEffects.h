#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <type_traits>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "engine/CommandTimeline.h"
#include "resources/LoadableResource.h"
#include "story/Command.h"

namespace Plotvane {

/// Dispatch table of a module: maps each type of command that the module handles to its effect.
///
/// Modules register their effects in the constructor and forward `Engine::Module::Apply` to
/// `TryAddToTimeline`.
class CommandEffects {
 public:
  /// Condition for running an effect. A jump fast-forwards through the commands before its target, so that
  /// the scene looks as if they had been played; some effects must not run then.
  enum class RunPolicy {
    /// The effect runs during normal playback and whenever a jump fast-forwards through the command.
    Always,
    /// Like `Always`, but not in segments that the player skips, such as the branch that a condition doesn't
    /// take.
    UnlessSkipped,
    /// The effect doesn't run while a jump fast-forwards through earlier segments. It does run in the segment
    /// of the jump's target.
    NotInFastForward,
    /// Like `UnlessSkipped`, but replaying the timeline doesn't run the effect again.
    OncePerState,
  };
  struct EventContext {
    IResources& resources;
    /// Time since the command was due.
    float secondsLate;
  };

  /// Registers an effect that runs at the start time of each command of type `CommandType`. `effect` takes
  /// the command and, optionally, an `EventContext`. Derived types match, too. If several registered types
  /// match, the first one is used.
  template <class CommandType, class Effect>
  void RegisterEffect(RunPolicy policy, Effect effect) {
    RegisterCommandHandler<CommandType>(
        [=](CommandTimeline& timeline, const std::shared_ptr<CommandType>& command, IResources& resources) {
          AddEvent(timeline, command, resources, policy, effect);
        });
  }

  /// Registers the effect of a command that stops the timeline's clock until a jump continues the story. The
  /// effect doesn't run if a jump fast-forwards through the command.
  ///
  /// Commands that wait for the player must also derive from `InteractiveCommand`. The engine looks for that
  /// type when it places texts and resumes saved games.
  template <class CommandType, class Effect>
  void RegisterBlockingEffect(Effect effect) {
    RegisterCommandHandler<CommandType>(
        [=](CommandTimeline& timeline, const std::shared_ptr<CommandType>& command, IResources& resources) {
          AddEvent(timeline, command, resources, RunPolicy::NotInFastForward, effect);
          timeline.AddSegment();
        });
  }

  /// Registers a function that adds the timeline entries of a command, for commands that need more than one
  /// event. The function is called while the command's state is being prepared.
  template <class CommandType, class Function>
  void RegisterCommandHandler(Function addToTimeline) {
    handlers.push_back(
        {[](const Command& command) { return dynamic_cast<const CommandType*>(&command) != nullptr; },
         [=](CommandTimeline& timeline, const CommandPtr& command, IResources& resources) {
           addToTimeline(timeline, std::dynamic_pointer_cast<CommandType>(command), resources);
         }});
  }

  /// Adds the effect of a command to the timeline. Returns whether an effect is registered for its type.
  bool TryAddToTimeline(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) const {
    const std::size_t index = FindHandler(*command);
    if (index == handlers.size()) return false;
    handlers[index].addToTimeline(timeline, command, resources);
    return true;
  }

 private:
  struct Handler {
    bool (*matches)(const Command&);
    std::function<void(CommandTimeline&, const CommandPtr&, IResources&)> addToTimeline;
  };

  /// Adds an event to the timeline that runs the effect of a story command at the command's start time. Jumps
  /// can replay the timeline, so the event may fire several times.
  template <class CommandType, class Effect>
  static void AddEvent(CommandTimeline& timeline, const std::shared_ptr<CommandType>& command,
                       IResources& resources, RunPolicy policy, Effect effect) {
    const auto run = [=, &timeline, &resources, hasRun = false](float secondsLate) mutable {
      if (!CanRunEffect(policy, timeline)) return;
      if (policy == RunPolicy::OncePerState && hasRun) return;
      hasRun = true;
      if constexpr (std::is_invocable_v<Effect, CommandType&>) {
        effect(*command);
      } else {
        effect(*command, EventContext{resources, secondsLate});
      }
    };
    timeline.AddEvent(command->id, command->startTime, run);
  }

  /// Whether an effect may run now. While a jump fast-forwards the story to its target, some effects are left
  /// out.
  static bool CanRunEffect(RunPolicy policy, const CommandTimeline& timeline) {
    switch (policy) {
      case RunPolicy::UnlessSkipped:
      case RunPolicy::OncePerState:
        return !timeline.IsSkippingSegment();
      case RunPolicy::NotInFastForward:
        return !timeline.IsFastForwarding();
      case RunPolicy::Always:
        break;
    }
    return true;
  }

  /// Returns the index of the command's handler, or `handlers.size()` if there is none.
  std::size_t FindHandler(const Command& command) const {
    const auto [cached, isNew] = handlerByType.try_emplace(typeid(command), handlers.size());
    if (isNew) {
      const auto handler = std::ranges::find_if(
          handlers, [&](const Handler& candidate) { return candidate.matches(command); });
      cached->second = static_cast<std::size_t>(handler - handlers.begin());
    }
    return cached->second;
  }

  std::vector<Handler> handlers;
  /// Cache for `FindHandler`: long states have thousands of commands, and each is passed to every module.
  mutable std::unordered_map<std::type_index, std::size_t> handlerByType;
};

}  // namespace Plotvane
