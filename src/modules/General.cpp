#include "modules/General.h"

#include "story/commands/General.h"

namespace Plotvane {

bool General::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  if (auto jump = std::dynamic_pointer_cast<Commands::Jump>(command)) {
    timeline.AddEvent(jump->id, jump->startTime, [this, &timeline, jump](float) {
      if (engine.IsPlaying() && !timeline.IsPassing()) engine.Jump(jump->nextID);
    });
    timeline.AddSegment();
    return true;
  }
  if (auto expression = std::dynamic_pointer_cast<Commands::Expression>(command)) {
    timeline.AddEvent(expression->id, expression->startTime, [this, &timeline, expression](float) {
      if (engine.IsPlaying() && !timeline.IsSkipping())
        engine.ExecuteOnce(expression, expression->expression);
    });
    return true;
  }
  if (auto condition = std::dynamic_pointer_cast<Commands::Condition>(command)) {
    timeline.AddEvent(condition->id, condition->startTime, [this, &timeline, condition](float) {
      if (!engine.IsPlaying() || timeline.IsPassing()) return;
      engine.Jump(engine.CheckCondition(condition->condition) ? condition->nextID : condition->elseID);
    });
    timeline.AddSegment();
    return true;
  }
  return false;
}

}  // namespace Plotvane
