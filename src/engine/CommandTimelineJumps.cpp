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
#include <set>
#include <span>
#include <string>
#include <vector>

#include "engine/CommandTimeline.h"
#include "engine/TimelinePlayback.h"

namespace Plotvane {

// Jumps to the entry with the id `target` or, without an id, to the start of the timeline. If
// `playAfterJump` is false, nothing after the target is played. If a callback calls this function, the jump
// takes place when all callbacks have returned.
void CommandTimeline::JumpImpl(const JumpTarget& target, bool playAfterJump) {
  const JumpRequest jump{target, playAfterJump};
  if (IsInsideCallback()) {
    deferredJump = jump;
  } else {
    PerformJump(jump);
  }
}

// Performs a jump immediately. If a callback requests another jump meanwhile, that one follows afterwards.
void CommandTimeline::PerformJump(const JumpRequest& jump) {
  RunWithDeferredJumps([&] {
    if (jump.target) {
      JumpToEntry(*jump.target, jump.playAfterJump);
    } else {
      JumpToStart(jump.playAfterJump);
    }
    DiscardPendingJumpIfSameAs(jump.target);
  });
}

// A jump can replay the event that requested it. This event then requests the same jump again, which would
// lead to an infinite loop.
void CommandTimeline::DiscardPendingJumpIfSameAs(const JumpTarget& performedTarget) {
  const bool isRequestedAgain = deferredJump && deferredJump->target == performedTarget;
  if (isRequestedAgain) deferredJump.reset();
}

// Plays the entries at 0 ms. If `playAfterJump` is false, plays only the first one: in the timeline of a
// state, it notifies the modules that the state has started.
void CommandTimeline::JumpToStart(bool playAfterJump) {
  currentSegment = 0;
  std::span<const TimelineEntry> entries = segments[0].Entries();
  if (!playAfterJump && !entries.empty()) entries = entries.first(1);
  PlayEntries(entries, BeforeStartMs, /*toMs=*/0, isPlaybackCanceled);
}

// Jumps to the entry with this id, if there is one. `playAfterJump`: false if the story must stop there.
void CommandTimeline::JumpToEntry(const std::string& id, bool playAfterJump) {
  if (id.empty()) return;
  const std::optional<EntryPosition> target = FindEntry(id);
  if (!target) return;
  if (target->segment > currentSegment) return JumpToLaterSegment(*target, playAfterJump);
  // A story that keeps playing doesn't jump within a segment: it just continues.
  if (target->segment == currentSegment && playAfterJump) return;
  // Events can't be undone. To go back, play the timeline again from its start.
  FastForwardFromSegment(0, *target, playAfterJump);
}

void CommandTimeline::JumpToLaterSegment(const EntryPosition& target, bool playAfterJump) {
  segments[target.segment].enteredFrom = currentSegment;
  PlayRestOfSegment(PlayMode::FinishSegment);
  FastForwardFromSegment(currentSegment + 1, target, playAfterJump);
}

void CommandTimeline::ResumeSavedGame(const std::string& entryId,
                                      const std::vector<std::size_t>& visitedSegments) {
  StoreVisitedSegments(visitedSegments);
  const std::optional<EntryPosition> target = FindEntry(entryId);
  // In the first segment, no jump is needed: the new timeline plays from its start anyway.
  if (!target || target->segment == 0) return;
  RunWithDeferredJumps([&] {
    PlayRestOfSegment(PlayMode::ReplaySegment);
    FastForwardFromSegment(currentSegment + 1, *target, /*playAfterJump=*/true);
  });
}

// Stores for each visited segment the index of the segment before it. Only stores jumps forward, like
// `JumpToLaterSegment`.
void CommandTimeline::StoreVisitedSegments(const std::vector<std::size_t>& visitedSegments) {
  for (std::size_t i = 1; i < visitedSegments.size(); ++i) {
    const std::size_t from = visitedSegments[i - 1], to = visitedSegments[i];
    const bool isForwardJump = from < to;
    if (isForwardJump && to < segments.size()) segments[to].enteredFrom = from;
  }
}

// Immediately plays the remaining entries of the current segment. Sets the play mode first, because callbacks
// can query it.
void CommandTimeline::PlayRestOfSegment(PlayMode newMode) {
  playMode = newMode;
  FinishSpan();
}

// Moves the clock to `target`, and plays everything before it at once, beginning with the segment
// `startSegment`. `playAfterJump`: false if the story must stop at the target.
void CommandTimeline::FastForwardFromSegment(std::size_t startSegment, const EntryPosition& target,
                                             bool playAfterJump) {
  std::span<const TimelineEntry> entries = segments[target.segment].Entries();
  const int targetMs = entries[target.entry].startMs;
  FastForwardSegments(startSegment, /*end=*/target.segment, targetMs);
  // If the story stops at the target, don't play later entries, even if they are due at the same time.
  if (!playAfterJump) entries = entries.first(target.entry + 1);
  FastForwardSegment(target.segment, PlayMode::Normal, entries, targetMs);
  timeMs = targetMs;
}

// Plays the segments (sections of the timeline) from `first` up to, but not including, `end`. Segments that
// the player hasn't read, such as the other branch of a choice, are played, too: they can add objects to the
// scene that the story needs later. But their texts and assignments have no effect.
//
// `targetMs`: the time to which the story jumps. Callbacks use it to find out how long ago they were due:
// sounds that would have ended by now don't play.
void CommandTimeline::FastForwardSegments(std::size_t first, std::size_t end, int targetMs) {
  const std::set<std::size_t> readSegments = GetSegmentsOnPathTo(end);
  for (std::size_t i = first; i < end; ++i) {
    const PlayMode segmentMode = readSegments.contains(i) ? PlayMode::ReplaySegment : PlayMode::SkipSegment;
    FastForwardSegment(i, segmentMode, segments[i].Entries(), targetMs);
  }
}

// Plays `entries` of a segment from its start up to `toMs`. Sets the current segment and the play mode first,
// because callbacks can query them.
void CommandTimeline::FastForwardSegment(std::size_t index, PlayMode newMode,
                                         std::span<const TimelineEntry> entries, int toMs) {
  currentSegment = index;
  playMode = newMode;
  FastForwardEntries(entries, segments[index].FastForwardStartMs(), toMs, isPlaybackCanceled);
}

// Returns the indexes of the segments that the player went through to get to `targetSegment`, including both
// ends of the path.
std::set<std::size_t> CommandTimeline::GetSegmentsOnPathTo(std::size_t targetSegment) const {
  std::set<std::size_t> path{0};
  for (std::size_t i = targetSegment; i != 0; i = segments[i].enteredFrom) path.insert(i);
  return path;
}

// Decides what happens to the entries that are still due when a callback requests a jump. It depends on the
// segment (the section of the timeline) that contains the target:
// - an earlier segment: they are canceled, and played when the clock reaches them again
// - a later segment: they are fast-forwarded, like the rest of the current segment
// - the current segment: they are played normally
void CommandTimeline::PrepareForJump(const JumpTarget& target) {
  // Outside of callbacks, no entries are still due, so there is nothing to decide.
  if (!IsInsideCallback()) return;
  const EntryPosition timelineStart{.segment = 0, .entry = 0};
  const std::optional<EntryPosition> position = target ? FindEntry(*target) : timelineStart;
  if (!position) return;
  if (position->segment < currentSegment) isPlaybackCanceled = true;
  if (position->segment > currentSegment) playMode = PlayMode::FinishSegment;
}

}  // namespace Plotvane
