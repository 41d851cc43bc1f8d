#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

namespace Plotvane {

/// An event or an interpolation of a `CommandTimeline`.
struct TimelineEntry {
  /// Jumps refer to the entry by this id. Empty if the entry isn't a jump target.
  std::string id;
  int startMs;
  /// The same as `startMs` for events: they have no duration.
  int endMs;
  /// Increase of an interpolation's progress per millisecond.
  float progressPerMs = 0;
  /// See `CommandTimeline::AddLerp`.
  int reapplyOrder = 0;
  /// Receives the seconds since an event was due, or the progress of an interpolation from 0 to 1.
  std::function<void(float)> callback;

  bool IsEvent() const { return startMs == endMs; }
};

/// A section of a `CommandTimeline`. At its end, the clock stops until a jump leads to another segment.
class TimelineSegment {
 public:
  explicit TimelineSegment(int startMs) : startMs(startMs) {}

  void Add(TimelineEntry entry);
  /// Returns the entries sorted by start time. Entries with the same start time keep the order in which they
  /// were added.
  const std::vector<TimelineEntry>& Entries() const;
  int StartMs() const { return startMs; }
  /// Returns the time at which the last entry ends, or 0 if there are no entries.
  int EndMs() const { return endMs; }
  /// Returns the time from which to fast-forward through the whole segment: slightly before its start, so
  /// that interpolations that end exactly then are applied, too.
  int FastForwardStartMs() const { return startMs - 3; }

  /// Index of the segment from which the player last jumped forward to this one. Jumps back don't change it.
  std::size_t enteredFrom = 0;

 private:
  int startMs;
  int endMs = 0;
  /// `Entries` sorts this vector on demand: inserting each entry at its sorted position would be slow.
  mutable std::vector<TimelineEntry> entries;
  mutable bool isSorted = true;
};

}  // namespace Plotvane
