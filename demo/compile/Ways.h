#pragma once

#include "Script.h"
#include "story/Chapter.h"

namespace Plotvane::Compile {

/// Parts that lead only to each other, with nothing to read or do on the way, would hold the reader for ever.
void CheckWays(const Chapter& chapter, const Script& script);

/// The first part from which no way leads to the chapter's end; none when there is no such part.
const Section* FindEndless(const Chapter& chapter, const Script& script);

}  // namespace Plotvane::Compile
