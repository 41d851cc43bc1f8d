#pragma once

#include "engine/CommandEffects.h"
#include "engine/Module.h"

namespace Plotvane {

/// Jumps, expressions and conditions: the flow of a story.
class General : public Engine::Module {
 public:
  explicit General(Engine& engine);

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }

 private:
  CommandEffects effects;
};

}  // namespace Plotvane
