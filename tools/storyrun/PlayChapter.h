#pragma once

#include <optional>
#include <ostream>
#include <string>

#include "Options.h"
#include "Script.h"

/// Plays the chapter that the options name and writes its events to `out`. Input comes from the script.
/// Without a script, taps whenever the story waits, and chooses the first option. Returns an error message if
/// the chapter didn't end, or else an empty text.
std::string PlayChapter(const Options& options, const std::optional<Script>& script, std::ostream& out);
