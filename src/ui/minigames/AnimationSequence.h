#pragma once

#include <functional>
#include <utility>

#include "engine/CommandTimeline.h"

namespace Plotvane {

/// Fills a timeline with steps that run one after another: each starts when all previous ones have ended.
class AnimationSequence {
 public:
  /// Clears the timeline.
  explicit AnimationSequence(CommandTimeline& timeline) : timeline(timeline) { timeline.Reset(); }

  /// `apply` is called in every frame with the eased progress, which goes from 0 to 1.
  void AddAnimation(float seconds, Easing easing, CommandTimeline::LerpCallback apply) {
    timeline.AddLerp(/*id=*/"", timeline.GetEndSeconds(), seconds, easing, std::move(apply));
  }
  void AddCall(std::function<void()> action) { AddDelayedCall(0, std::move(action)); }
  /// Waits for `seconds` before the call.
  void AddDelayedCall(float seconds, std::function<void()> action) {
    timeline.AddEvent(/*id=*/"", timeline.GetEndSeconds() + seconds,
                      [action = std::move(action)](float /*secondsLate*/) { action(); });
  }

 private:
  CommandTimeline& timeline;
};

}  // namespace Plotvane
