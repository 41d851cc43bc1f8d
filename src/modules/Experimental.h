#pragma once

#include <functional>

#include "engine/CommandEffects.h"
#include "engine/Module.h"

namespace Plotvane {

/// Handles the experimental command that moves the text box horizontally.
class Experimental : public Engine::Module {
 public:
  Experimental();

  /// Moves the text box by `x` to the right of its position in the layout. Set by the story screen.
  std::function<void(float x)> moveTextBox;

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.TryAddToTimeline(timeline, command, resources);
  }

 private:
  CommandEffects effects;
};

}  // namespace Plotvane
