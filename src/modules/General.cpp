#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

General::General(Engine& engine) {
  using enum CommandEffects::When;
  using enum CommandEffects::Then;
  const auto jump = [&engine](const Engine::Target& target) {
    if (!engine.IsPaused()) engine.Jump(target);
  };
  effects
      .On<Commands::Jump>(
          Reached, [=](const Commands::Jump& command) { jump(command.nextID); }, Wait)
      .On<Commands::Condition>(
          Reached,
          [=, &engine](const Commands::Condition& branch) {
            jump(engine.CheckCondition(branch.condition) ? branch.nextID : branch.elseID);
          },
          Wait)
      .On<Commands::Expression>(Read, [&engine](const Commands::Expression& command) {
        if (!engine.IsPaused()) engine.ExecuteOnce(command, command.expression);
      });
}

}  // namespace Plotvane
