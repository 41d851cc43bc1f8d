#pragma once

#include <functional>

#include "engine/CommandEffects.h"
#include "engine/Module.h"

namespace Plotvane {

/// Moves the text box sideways.
class Experimental : public Engine::Module {
 public:
  Experimental();

  /// Sets the horizontal position of the text box in its parent; given by the story screen.
  std::function<void(float x)> moveTextBox;

  bool Apply(CommandTimeline& timeline, const CommandPtr& command, IResources& resources) override {
    return effects.Apply(timeline, command, resources);
  }

 private:
  CommandEffects effects;
};

}  // namespace Plotvane
