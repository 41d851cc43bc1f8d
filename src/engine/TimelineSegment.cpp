#include "engine/TimelineSegment.h"

#include <algorithm>
#include <utility>

namespace Plotvane {

void TimelineSegment::Add(TimelineEntry entry) {
  isSorted = isSorted && (entries.empty() || entries.back().startMs <= entry.startMs);
  endMs = std::max(endMs, entry.endMs);
  entries.push_back(std::move(entry));
}

const std::vector<TimelineEntry>& TimelineSegment::Entries() const {
  if (!isSorted) std::ranges::stable_sort(entries, {}, &TimelineEntry::startMs);
  isSorted = true;
  return entries;
}

}  // namespace Plotvane
