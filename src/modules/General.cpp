#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

// While the story is paused, these commands do nothing.
General::General(Engine& engine) {
  effects.StopClockOn<Commands::Jump>([&engine](const Commands::Jump& command) {
    if (!engine.IsPaused()) engine.Jump(command.nextID);
  });
  effects.StopClockOn<Commands::Condition>([&engine](const Commands::Condition& command) {
    const bool isTrue = engine.CheckCondition(command.condition);
    if (!engine.IsPaused()) engine.Jump(isTrue ? command.nextID : command.elseID);
  });
  effects.On<Commands::Expression>(CommandEffects::RunPolicy::UnlessSkipped,
                                   [&engine](const Commands::Expression& command) {
                                     if (!engine.IsPaused()) engine.ExecuteOnce(command, command.expression);
                                   });
}

}  // namespace Plotvane
