#pragma once

#include "engine/CommandEffects.h"
#include "engine/Module.h"

namespace Plotvane {

/// Handles the commands that control the flow of a story: jumps, conditions and assignments of variables.
class General : public Engine::Module {
 public:
  explicit General(Engine& engine);

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }

 private:
  CommandEffects effects;
};

}  // namespace Plotvane
