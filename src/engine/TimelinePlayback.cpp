#include "engine/TimelinePlayback.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "engine/CatchAndLog.h"
#include "engine/TimelineTime.h"

namespace Plotvane {

namespace {

constexpr int MaxInt = std::numeric_limits<int>::max();

/// The start and duration of an interpolation are rounded to milliseconds separately. Its end can therefore
/// be this much earlier or later than an entry that is scheduled for the same time.
constexpr int RoundingErrorMs = 1;

/// Whether an interpolation that ends at `endMs` is complete at `timeMs`. A rounding error must not keep it
/// from reaching its end value.
bool HasReachedEnd(int timeMs, int endMs) {
  return endMs <= AddMs(timeMs, RoundingErrorMs);
}

/// Plays the entries of one time step. Objects jump directly to their positions at the end of the step.
///
/// Some interpolations depend on the positions of other objects, for example if a camera follows a character.
/// They are applied a second time when the other objects have moved.
class StepPlayer {
 public:
  /// `nowMs`: the time for computing how late an event is. In a fast-forward, this is the end of the last
  /// step.
  StepPlayer(int fromMs, int toMs, int nowMs, const bool& isCanceled)
      : fromMs(fromMs), toMs(toMs), nowMs(nowMs), isCanceled(isCanceled) {}

  void Play(std::span<const TimelineEntry> entries) {
    for (const TimelineEntry& entry : entries) {
      if (isCanceled || entry.startMs > toMs) break;
      CompleteDependentsBefore(entry);
      if (entry.IsEvent()) {
        PlayEvent(entry);
      } else {
        PlayInterpolation(entry);
      }
    }
    ReapplyDependents();
  }

 private:
  void PlayEvent(const TimelineEntry& event) const {
    const bool hasFiredBefore = event.startMs <= fromMs;
    if (hasFiredBefore) return;
    const float secondsLate = static_cast<float>(nowMs - event.startMs) * MsToSeconds;
    CatchAndLog("event", [&] { event.callback(secondsLate); });
  }

  void PlayInterpolation(const TimelineEntry& interpolation) {
    // Don't repeat a completed interpolation: another entry may have moved the object since.
    if (HasReachedEnd(fromMs, interpolation.endMs)) return;
    ApplyProgress(interpolation);
    const bool dependsOnOtherObjects = interpolation.reapplyOrder > 0;
    if (!dependsOnOtherObjects) return;
    dependents.push_back(&interpolation);
    firstDependentEndMs = std::min(firstDependentEndMs, interpolation.endMs);
  }

  void ApplyProgress(const TimelineEntry& interpolation) const {
    const float linearProgress =
        interpolation.progressPerMs * static_cast<float>(toMs - interpolation.startMs);
    const float progress = HasReachedEnd(toMs, interpolation.endMs) ? 1 : std::min(linearProgress, 1.0f);
    CatchAndLog("interpolation", [&] { interpolation.callback(progress); });
  }

  // Completes the interpolations in `dependents` that end before `next` starts. `next` may use the final
  // positions of the objects that these interpolations move.
  void CompleteDependentsBefore(const TimelineEntry& next) {
    const bool hasAnyEnded = HasReachedEnd(next.startMs, firstDependentEndMs);
    if (!hasAnyEnded) return;
    ReapplyDependents();
    RemoveDependentsEndedBy(next.startMs);
  }

  void ReapplyDependents() {
    std::ranges::stable_sort(dependents, {}, &TimelineEntry::reapplyOrder);
    for (const TimelineEntry* dependent : dependents) {
      if (isCanceled) return;
      ApplyProgress(*dependent);
    }
  }

  void RemoveDependentsEndedBy(int timeMs) {
    std::erase_if(dependents, [timeMs](const TimelineEntry* dependent) {
      return HasReachedEnd(timeMs, dependent->endMs);
    });
    firstDependentEndMs = MaxInt;
    for (const TimelineEntry* dependent : dependents)
      firstDependentEndMs = std::min(firstDependentEndMs, dependent->endMs);
  }

  int fromMs, toMs, nowMs;
  const bool& isCanceled;
  /// Interpolations that depend on the positions of other objects.
  std::vector<const TimelineEntry*> dependents;
  /// The time at which the first of the `dependents` ends.
  int firstDependentEndMs = MaxInt;
};

/// Merges times that are only a rounding error apart: keeps the latest of them. `times` must be sorted.
std::vector<int> MergeCloseTimes(const std::vector<int>& times) {
  std::vector<int> merged;
  for (const int timeMs : times) {
    const bool isCloseToPrevious = !merged.empty() && timeMs - merged.back() <= RoundingErrorMs;
    if (isCloseToPrevious) merged.pop_back();
    merged.push_back(timeMs);
  }
  return merged;
}

/// Returns the times at which `FastForwardEntries` updates the scene: the start and the end of each entry, a
/// time shortly before each end, and the end of the period. Example: with an interpolation from 1000 to 2000
/// ms, the period from 0 to 5000 ms has the steps 1000, 1996, 2000 and 5000 ms.
///
/// The step before each end is for objects that move towards another moving object: they aim at its position
/// in the previous step, which would otherwise be far from the final one.
std::vector<int> FindStepEnds(std::span<const TimelineEntry> entries, int fromMs, int toMs) {
  // Must be longer than `RoundingErrorMs`: `MergeCloseTimes` removes shorter steps.
  constexpr int shortStepMs = 4;
  std::vector<int> stepEnds{toMs};
  for (const TimelineEntry& entry : entries) {
    for (const int timeMs : {entry.startMs, AddMs(entry.endMs, -shortStepMs), entry.endMs}) {
      if (timeMs > fromMs && timeMs < toMs) stepEnds.push_back(timeMs);
    }
  }
  std::ranges::sort(stepEnds);
  return MergeCloseTimes(stepEnds);
}

}  // namespace

void PlayEntries(std::span<const TimelineEntry> entries, int fromMs, int toMs, const bool& isCanceled) {
  StepPlayer(fromMs, toMs, /*nowMs=*/toMs, isCanceled).Play(entries);
}

// A single long step would move objects that follow others to different positions than normal playback does,
// so the period is divided into several steps.
void FastForwardEntries(std::span<const TimelineEntry> entries, int fromMs, int toMs,
                        const bool& isCanceled) {
  int stepStartMs = fromMs;
  for (const int stepEndMs : FindStepEnds(entries, fromMs, toMs)) {
    StepPlayer(stepStartMs, stepEndMs, /*nowMs=*/toMs, isCanceled).Play(entries);
    stepStartMs = stepEndMs;
  }
}

}  // namespace Plotvane
