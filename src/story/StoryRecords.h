#pragma once

#include "storage/RecordTypes.h"

namespace Plotvane {

/// Registers every record of this folder: chapters and their commands, stories, scene layouts, saves.
void RegisterStoryRecords(RecordTypes& types);

}  // namespace Plotvane
