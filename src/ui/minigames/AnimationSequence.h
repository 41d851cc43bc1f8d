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
  void AppendAnimation(float seconds, Easing easing, CommandTimeline::LerpCallback apply) {
    timeline.AddLerp(/*id=*/"", timeline.GetEndSeconds(), seconds, easing, std::move(apply));
  }
  void AppendCallback(std::function<void()> callback) { AppendDelayedCallback(0, std::move(callback)); }
  /// Calls `callback` when the given time has passed after the previous step.
  void AppendDelayedCallback(float seconds, std::function<void()> callback) {
    timeline.AddEvent(timeline.GetEndSeconds() + seconds,
                      [callback = std::move(callback)](float /*secondsLate*/) { callback(); });
  }

 private:
  CommandTimeline& timeline;
};

}  // namespace Plotvane
