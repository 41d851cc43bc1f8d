#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

General::General(Engine& engine) {
  using enum CommandEffects::RunPolicy;
  using enum CommandEffects::Afterwards;
  const auto jump = [&engine](const Engine::Target& target) {
    if (!engine.IsPaused()) engine.Jump(target);
  };
  effects
      .On<Commands::Jump>(
          UnlessFastForwarding, [=](const Commands::Jump& command) { jump(command.nextID); }, StopClock)
      .On<Commands::Condition>(
          UnlessFastForwarding,
          [=, &engine](const Commands::Condition& branch) {
            jump(engine.CheckCondition(branch.condition) ? branch.nextID : branch.elseID);
          },
          StopClock)
      .On<Commands::Expression>(UnlessSkipped, [&engine](const Commands::Expression& command) {
        if (!engine.IsPaused()) engine.ExecuteOnce(command, command.expression);
      });
}

}  // namespace Plotvane
