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
  /// The playback speed: 1 is normal, 0 pauses the animation.
  float timeScale = 1;
  /// The playback time in seconds. It continues beyond the animation's duration: a looping animation repeats,
  /// any other holds its last pose.
  float time = 0;
  /// Duration of the crossfade from the track's previous animation, in seconds.
  float mixDuration = 0;

  // Members that `Tracks` manages

  /// Seconds since the crossfade began.
  float mixTime = 0;
  /// The track's previous animation, while it fades out; null after the crossfade.
  std::unique_ptr<TrackEntry> previous;
};

/// Plays several animations on one skeleton at the same time. Each track overrides the values that
/// lower-numbered tracks animate.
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
  /// Applies an animation of a track to the pose. `recursionDepth`: the number of newer animations on the
  /// same track that are still fading in.
  void Apply(const TrackEntry& entry, const SkinAttachments& skinAttachments, Pose& pose,
             std::size_t recursionDepth);

  /// The current animation of each track, by track number. Lower tracks are applied first.
  std::map<int, TrackEntry> tracks;
  /// Buffers for `Apply`, one for each `recursionDepth`; reused to avoid allocations in every frame.
  std::deque<Pose> mixPoses;
};

}  // namespace Plotvane::Skeletons
