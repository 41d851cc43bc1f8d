#pragma once

#include <optional>
#include <ostream>
#include <string>

#include "Options.h"
#include "Script.h"

/// Plays the chapter that the options name and writes its events. Follows the script, or else taps whenever
/// the story waits and takes the first answer. Returns what kept it from coming to an end.
std::string Read(const Options& options, const std::optional<Script>& script, std::ostream& out);
