#pragma once

#include "engine/Module.h"

namespace Plotvane {

/// Jumps, expressions and conditions: the flow of a story.
class General : public Engine::Module {
 public:
  explicit General(Engine& engine) : engine(engine) {}

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override;

 private:
  Engine& engine;
};

}  // namespace Plotvane
