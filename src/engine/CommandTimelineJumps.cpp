// The part of `CommandTimeline` that performs jumps.
//
// After a jump, the scene must look as if everything before the target had been played. A jump therefore
// immediately plays all entries that it skips. Their callbacks can query the `PlayMode`, which depends on the
// segment. Example: a jump from segment 1 to segment 3.
//
//     segment   entries that the jump plays   PlayMode
//     0         none: they have been played
//     1         the remaining ones            FinishSegment
//     2         all                           SkipSegment
//     3         those up to the target        Normal: the player continues here
//
// Events can't be undone. A jump back therefore plays the timeline again from its start, with `ReplaySegment`
// for the segments that the player has read.

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/CommandTimeline.h"
#include "engine/TimelinePlayback.h"

namespace Plotvane {

// Jumps to the entry with the id `targetID` or, without an id, to the start of the timeline. If
// `playAfterJump` is false, nothing after the target is played. If a callback calls this function, the jump
// takes place later, in `PerformRequests`.
void CommandTimeline::JumpImpl(const JumpTarget& targetID, bool playAfterJump) {
  if (IsCalledByCallback()) {
    requestedJump = {targetID, playAfterJump};
    return;
  }
  DeferRequestsDuring([&] {
    if (targetID) {
      JumpToEntry(*targetID, playAfterJump);
    } else {
      JumpToStart(playAfterJump);
    }
    // The jump can replay the event that has requested it. Ignore the repeated request, which could otherwise
    // cause an infinite loop.
    const bool isRequestedAgain = requestedJump && requestedJump->targetID == targetID;
    if (isRequestedAgain) requestedJump.reset();
  });
}

// Plays the entries at 0 ms. If `playAfterJump` is false, plays only the first one: in the timeline of a
// state, it notifies the modules that the state has started.
void CommandTimeline::JumpToStart(bool playAfterJump) {
  currentSegment = 0;
  std::span<const TimelineEntry> entries = segments[0].Entries();
  if (!playAfterJump && !entries.empty()) entries = entries.first(1);
  PlayEntries(entries, BeforeStart, /*toMs=*/0, isPlaybackCanceled);
}

// Jumps to the entry with this id. Does nothing if `playAfterJump` is true and the entry is in the current
// segment.
void CommandTimeline::JumpToEntry(const std::string& id, bool playAfterJump) {
  if (id.empty()) return;
  const std::optional<EntryPosition> target = FindEntry(id);
  if (!target) return;
  if (target->segment > currentSegment) {
    segments[target->segment].enteredFrom = currentSegment;
    return JumpForward(*target, PlayMode::FinishSegment, playAfterJump);
  }
  const bool isInCurrentSegment = target->segment == currentSegment;
  if (isInCurrentSegment && playAfterJump) return;
  // Events can't be undone. To go back, play the timeline again from its start.
  FastForwardTo(*target, /*firstSegment=*/0, playAfterJump);
}

// Continues a saved game at the entry `entryId`. `passedSegments`: the indexes of the segments that the
// player has passed on the way there.
void CommandTimeline::Resume(const std::string& entryId, const std::vector<std::size_t>& passedSegments) {
  StorePath(passedSegments);
  const std::optional<EntryPosition> target = FindEntry(entryId);
  // If the target is in the first segment, the timeline is played from its start instead.
  if (!target || target->segment == 0) return;
  DeferRequestsDuring([&] { JumpForward(*target, PlayMode::ReplaySegment, /*playAfterJump=*/true); });
}

// Stores for each of the `passedSegments` from which segment the player entered it. Jumps back aren't stored,
// as in `JumpToEntry`.
void CommandTimeline::StorePath(const std::vector<std::size_t>& passedSegments) {
  for (std::size_t i = 1; i < passedSegments.size(); ++i) {
    const std::size_t from = passedSegments[i - 1], to = passedSegments[i];
    const bool isForwardJump = from < to;
    if (isForwardJump && to < segments.size()) segments[to].enteredFrom = from;
  }
}

// Jumps to a later segment, after playing the rest of the current one.
void CommandTimeline::JumpForward(const EntryPosition& target, PlayMode currentSegmentMode,
                                  bool playAfterJump) {
  playMode = currentSegmentMode;
  FinishSpan();
  FastForwardTo(target, /*firstSegment=*/currentSegment + 1, playAfterJump);
}

// Moves the clock to the target. Before that, plays all entries from the start of `firstSegment` to the
// target, so that the scene looks as if the player had read up to there. In segments that the player hasn't
// read, some entries have no effect, such as texts and assignments.
void CommandTimeline::FastForwardTo(const EntryPosition& target, std::size_t firstSegment,
                                    bool playAfterJump) {
  std::span<const TimelineEntry> targetEntries = segments[target.segment].Entries();
  const int targetTimeMs = targetEntries[target.entry].startMs;

  const std::vector<bool> isRead = FindSegmentsReadByPlayer(target.segment);
  for (std::size_t i = firstSegment; i < target.segment; ++i) {
    const PlayMode segmentMode = isRead[i] ? PlayMode::ReplaySegment : PlayMode::SkipSegment;
    FastForwardSegment(i, segmentMode, segments[i].Entries(), targetTimeMs);
  }

  // If the story stops at the target, don't play later entries, even if they are due at the same time.
  if (!playAfterJump) targetEntries = targetEntries.first(target.entry + 1);
  FastForwardSegment(target.segment, PlayMode::Normal, targetEntries, targetTimeMs);
  timeMs = targetTimeMs;
}

// Plays `entries` of a segment from its start up to `toMs`. Sets the current segment and the play mode first,
// because callbacks can query them.
void CommandTimeline::FastForwardSegment(std::size_t index, PlayMode newMode,
                                         std::span<const TimelineEntry> entries, int toMs) {
  currentSegment = index;
  playMode = newMode;
  FastForwardEntries(entries, segments[index].FastForwardStartMs(), toMs, isPlaybackCanceled);
}

// Returns for each segment up to `lastSegment` whether the player read it on the way there.
std::vector<bool> CommandTimeline::FindSegmentsReadByPlayer(std::size_t lastSegment) const {
  std::vector<bool> isRead(lastSegment + 1);
  for (std::size_t i = lastSegment; i != 0; i = segments[i].enteredFrom) isRead[i] = true;
  isRead[0] = true;
  return isRead;
}

// Decides what happens to the entries that are still due when an event requests a jump. It depends on the
// target:
// - an earlier segment: they are canceled, and played when the clock reaches them again
// - a later segment: they are fast-forwarded, like the rest of the current segment
// - the current segment: they are played normally
void CommandTimeline::PrepareForJump(const JumpTarget& targetID) {
  // Outside of callbacks, no entries are still due.
  if (!IsCalledByCallback()) return;
  const EntryPosition timelineStart{.segment = 0, .entry = 0};
  const std::optional<EntryPosition> target = targetID ? FindEntry(*targetID) : timelineStart;
  if (!target) return;
  if (target->segment < currentSegment) isPlaybackCanceled = true;
  if (target->segment > currentSegment) playMode = PlayMode::FinishSegment;
}

}  // namespace Plotvane
