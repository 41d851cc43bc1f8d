#pragma once

#include <functional>
#include <utility>

#include "engine/CommandEffects.h"
#include "engine/Module.h"

namespace Plotvane {

/// Module that handles a single type of command with the functions passed to `Engine::RegisterExtraCommand`.
template <class T>
class Engine::CommandHandler : public Engine::Module {
 public:
  using Action = std::function<void(T&)>;

  CommandHandler(Action newPrepare, const Action& run) : prepare(std::move(newPrepare)) {
    effects.RegisterEffect<T>(CommandEffects::RunPolicy::OncePerState, [run](T& command) {
      if (run) run(command);
    });
  }

  void PrepareResources(const CommandList& commands, IResourceRequests&) override {
    if (!prepare) return;
    for (const CommandPtr& command : commands) {
      if (auto* handled = dynamic_cast<T*>(command.get())) prepare(*handled);
    }
  }
  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }

 private:
  Action prepare;
  CommandEffects effects;
};

template <class T>
void Engine::RegisterExtraCommand(std::function<void(T&)> prepare, std::function<void(T&)> run) {
  RegisterModule(std::make_shared<CommandHandler<T>>(std::move(prepare), std::move(run)),
                 /*replaceExisting=*/true);
}

}  // namespace Plotvane
