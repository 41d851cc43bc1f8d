#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

General::General(Engine& engine) {
  using enum CommandEffects::RunPolicy;
  using enum CommandEffects::Afterwards;
  effects
      .On<Commands::Jump>(
          UnlessFastForwarding,
          [&engine](const Commands::Jump& command) {
            if (!engine.IsPaused()) engine.Jump(command.nextID);
          },
          StopClock)
      .On<Commands::Condition>(
          UnlessFastForwarding,
          [&engine](const Commands::Condition& command) {
            const bool isTrue = engine.CheckCondition(command.condition);
            if (!engine.IsPaused()) engine.Jump(isTrue ? command.nextID : command.elseID);
          },
          StopClock)
      .On<Commands::Expression>(UnlessSkipped, [&engine](const Commands::Expression& command) {
        if (!engine.IsPaused()) engine.ExecuteOnce(command, command.expression);
      });
}

}  // namespace Plotvane
