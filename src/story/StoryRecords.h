#pragma once

#include "storage/RecordTypes.h"

namespace Plotvane {

/// Registers the types of chapters and their commands, stories, scene layouts and saves, under the names that
/// files use.
void RegisterStoryRecordTypes(RecordTypes& types);

}  // namespace Plotvane
