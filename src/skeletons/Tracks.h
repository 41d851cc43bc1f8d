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
  /// 0 holds it still.
  float timeScale = 1;
  /// Also beyond the end, where what loops begins anew and anything else keeps its last pose.
  float time = 0;
  /// Seconds in which it takes over from what played on the track before.
  float mixDuration = 0;

  float mixTime = 0;
  std::unique_ptr<TrackEntry> before;
};

/// Plays several animations on one skeleton at once. Each track covers what the ones before it move.
class Tracks {
 public:
  /// Replaces what plays on the track. The entry stays until it is replaced itself.
  TrackEntry& Play(int track, const Animation& animation, bool isLooping);
  /// Null when the track is empty.
  TrackEntry* Find(int track);
  /// The skeleton keeps its last pose.
  void Clear() { tracks.clear(); }

  /// Moves the clocks on and poses the skeleton.
  void Advance(float seconds, Skeleton& skeleton);

 private:
  void Apply(const TrackEntry& entry, const Outfit& outfit, Pose& pose, std::size_t depth);

  std::map<int, TrackEntry> tracks;
  /// Poses without what fades out; kept from frame to frame.
  std::deque<Pose> bases;
};

}  // namespace Plotvane::Skeletons
