#pragma once

#include <functional>
#include <set>
#include <utility>

#include "engine/Module.h"

namespace Plotvane {

/// Gives one kind of command an effect without a module of its own: see `Engine::RegisterExtraCommand`.
template <class T>
class Engine::CommandHandler : public Engine::Module {
 public:
  using Action = std::function<void(T&)>;

  CommandHandler(Action prepare, Action run) : prepare(std::move(prepare)), run(std::move(run)) {}

  void PrepareResources(const CommandList& commands, IResourceRequests&) override {
    ran.clear();
    if (!prepare) return;
    for (const CommandPtr& command : commands) {
      if (auto* known = dynamic_cast<T*>(command.get())) prepare(*known);
    }
  }

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) override {
    auto known = std::dynamic_pointer_cast<T>(command);
    if (!known) return false;
    if (!run) return true;
    timeline.AddEvent(known->id, known->startTime, [this, known](float) {
      if (ran.contains(known->id)) return;
      run(*known);
      if (!known->id.empty()) ran.insert(known->id);
    });
    return true;
  }

 private:
  Action prepare;
  Action run;
  /// Jumps back do not run a command again.
  std::set<std::string> ran;
};

template <class T>
void Engine::RegisterExtraCommand(std::function<void(T&)> prepare, std::function<void(T&)> run) {
  RegisterModule(std::make_shared<CommandHandler<T>>(std::move(prepare), std::move(run)), true);
}

}  // namespace Plotvane
