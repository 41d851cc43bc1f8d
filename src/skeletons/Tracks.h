#pragma once

#include <deque>
#include <map>
#include <memory>

#include "skeletons/Skeleton.h"

namespace Plotvane::Skeletons {

/// An animation that plays on a track.
struct TrackEntry {
  const Animation* animation = nullptr;
  bool isLooping = false;
  /// The speed; 0 pauses the animation.
  float timeScale = 1;
  /// Seconds since the start. May exceed the animation's duration: then a looping animation repeats, and any
  /// other stays in its last pose.
  float time = 0;
  /// Seconds for the transition from the previous animation of the track.
  float mixDuration = 0;

  // The transition from the previous animation, managed by `Tracks`. Seconds since it began.
  float mixTime = 0;
  /// The animation that is fading out; null when the transition is over.
  std::unique_ptr<TrackEntry> previous;
};

/// Plays several animations on one skeleton at the same time. Each track overrides the values that tracks
/// with lower numbers animate.
class Tracks {
 public:
  /// Replaces the animation of a track. The returned entry can be changed until the next `Play` on this track
  /// or `Clear`.
  TrackEntry& Play(int track, const Animation& animation, bool isLooping);
  /// Returns null if nothing has been played on the track.
  TrackEntry* Find(int track);
  /// Removes all animations. The skeleton keeps its last pose.
  void Clear() { tracks.clear(); }

  /// Advances all animations and updates the skeleton.
  void Advance(float seconds, Skeleton& skeleton);

 private:
  /// `depth`: how deeply the transition is nested in others; 0 for the animation of the track itself.
  void Apply(const TrackEntry& entry, const Outfit& outfit, Pose& pose, std::size_t depth);

  /// By number, as higher tracks override lower ones.
  std::map<int, TrackEntry> tracks;
  /// Buffers for transitions, by depth; reused to avoid allocations in every frame.
  std::deque<Pose> mixPoses;
};

}  // namespace Plotvane::Skeletons
