#pragma once

#include "Script.h"
#include "story/Chapter.h"

namespace Plotvane::Compile {

/// Throws if a part leads only to parts with nothing to read or do: the story would jump between them
/// forever.
void CheckEndlessLoops(const Chapter& chapter, const Script& script);

/// Returns the first part from which the end of the chapter can't be reached, or null if there is none.
const Section* FindPartWithoutEnd(const Chapter& chapter, const Script& script);

}  // namespace Plotvane::Compile
