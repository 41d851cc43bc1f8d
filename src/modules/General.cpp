#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

// While the story is paused, these commands do nothing.
General::General(Engine& engine) {
  effects.OnSegmentEnd<Commands::Jump>([&engine](const Commands::Jump& command) {
    if (!engine.IsPaused()) engine.Jump(command.nextID);
  });
  effects.OnSegmentEnd<Commands::Condition>([&engine](const Commands::Condition& command) {
    const bool isTrue = engine.CheckCondition(command.condition);
    if (!engine.IsPaused()) engine.Jump(isTrue ? command.nextID : command.elseID);
  });
  effects.OnCommand<Commands::Expression>(CommandEffects::RunPolicy::UnlessSkipped,
                                          [&engine](const Commands::Expression& command) {
                                            if (!engine.IsPaused())
                                              engine.ExecuteOnce(command, command.expression);
                                          });
}

}  // namespace Plotvane
