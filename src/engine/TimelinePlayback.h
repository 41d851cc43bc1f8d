#pragma once

#include <span>

#include "engine/TimelineSegment.h"

namespace Plotvane {

/// Plays the entries of a timeline segment for a period of time, such as a frame: fires the events that are
/// due after `fromMs`, up to and including `toMs`, and updates the running interpolations.
///
/// If a callback sets `isCanceled`, the remaining entries aren't played.
void PlayEntries(std::span<const TimelineEntry> entries, int fromMs, int toMs, const bool& isCanceled);

/// Like `PlayEntries`, but for a period that can last minutes. Objects that follow others end up where they
/// would be if the period had been played frame by frame.
void FastForwardEntries(std::span<const TimelineEntry> entries, int fromMs, int toMs, const bool& isCanceled);

}  // namespace Plotvane
