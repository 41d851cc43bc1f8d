#pragma once

#include "platform/graphics/Graphics.h"
#include "platform/tasks/Workers.h"

namespace Plotvane {

/// The first line of a story comes with the first small pictures that are drawn in many sizes. They are drawn
/// once where nobody sees it, so that no frame waits for the driver.
void DrawTextBoxOnce(Graphics& graphics);

/// Before a reader's first story no driver has finished a shader yet, and each can take longer than a frame.
/// Those that stories draw most with are finished beside the frames; drivers keep them for good.
void FinishShaders(Graphics& graphics, Workers& workers);

}  // namespace Plotvane
