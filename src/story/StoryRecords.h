#pragma once

#include "storage/RecordTypes.h"

namespace Plotvane {

/// Registers the record types of this folder under the names that files use: chapters with their commands,
/// stories, scene layouts and saves.
void RegisterStoryRecords(RecordTypes& types);

}  // namespace Plotvane
