/*
 * Binds jumps, conditions and variable assignments to the engine calls that carry them out.
 */
#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {
namespace {

using Commands::Jump, Commands::Condition, Commands::Expression;

// While the engine is paused, the jump is dropped, and nothing here repeats it later.
void JumpUnlessPaused(Engine& engine, const Engine::JumpTarget& target) {
  if (!engine.IsPaused()) engine.Jump(target);
}

void AssignUnlessPaused(Engine& engine, const Expression& assignment) {
  if (!engine.IsPaused()) engine.ExecuteOnce(assignment);
}

}  // namespace

General::General(Engine& engine) {
  effects.RegisterBlockingEffect<Jump>(
      [&engine](const Jump& jump) { JumpUnlessPaused(engine, jump.nextID); });
  effects.RegisterBlockingEffect<Condition>([&engine](const Condition& command) {
    // The condition is evaluated even during a pause; only the jump to `nextID` or `elseID` is
    // then left out.
    const bool isTrue = engine.CheckCondition(command.condition);
    JumpUnlessPaused(engine, isTrue ? command.nextID : command.elseID);
  });
  effects.RegisterEffect<Expression>(
      CommandEffects::RunPolicy::UnlessSkipped,
      [&engine](const Expression& assignment) { AssignUnlessPaused(engine, assignment); });
}

}  // namespace Plotvane
