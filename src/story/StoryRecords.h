#pragma once

#include "storage/RecordTypes.h"

namespace Plotvane {

/// Registers the record types of stories, chapters, commands, scene layouts and saves under the names that
/// files use.
void RegisterStoryRecordTypes(RecordTypes& types);

}  // namespace Plotvane
