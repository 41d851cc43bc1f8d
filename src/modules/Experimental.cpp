#include "modules/Experimental.h"

#include "story/commands/Experimental.h"

namespace Plotvane {

bool Experimental::Apply(CommandTimeline& timeline, const CommandPtr& command, IResources&) {
  auto margin = std::dynamic_pointer_cast<Commands::Experimental::TextBoxLeftMargin>(command);
  if (!margin) return false;
  timeline.AddEvent(margin->id, margin->startTime, [this, margin](float) {
    if (moveTextBox) moveTextBox(margin->value);
  });
  return true;
}

}  // namespace Plotvane
