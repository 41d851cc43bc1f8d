#include "skeletons/Tracks.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Plotvane::Skeletons {
namespace {

/// The maximum number of animations that fade out on a track at the same time. If there are more, the oldest
/// one is removed, because it is hardly visible by then.
constexpr int MaxFadingAnimations = 4;

/// Returns the position within the animation, in seconds.
float AnimationTime(const TrackEntry& entry) {
  const float duration = entry.animation->duration;
  if (!entry.isLooping || duration <= 0) return std::clamp(entry.time, 0.0F, duration);
  const float time = std::fmod(entry.time, duration);
  // The time is negative if the animation plays backwards, with a negative `timeScale`.
  return time < 0 ? time + duration : time;
}

/// Advances an animation. During a crossfade, also advances the previous animation, which fades out.
void AdvanceEntry(TrackEntry& entry, float seconds) {
  entry.time += seconds * entry.timeScale;
  if (!entry.previous) return;
  entry.mixTime += seconds;
  if (entry.mixTime >= entry.mixDuration) {
    entry.previous.reset();
  } else {
    AdvanceEntry(*entry.previous, seconds);
  }
}

/// Removes the oldest animation if more than `MaxFadingAnimations` fade out.
void LimitFadingAnimations(TrackEntry& newest) {
  TrackEntry* lastAllowed = &newest;
  for (int i = 0; i < MaxFadingAnimations && lastAllowed; ++i) lastAllowed = lastAllowed->previous.get();
  if (lastAllowed) lastAllowed->previous.reset();
}

}  // namespace

TrackEntry& Tracks::Play(int track, const Animation& animation, bool isLooping) {
  TrackEntry& entry = tracks[track];
  std::unique_ptr<TrackEntry> previous;
  if (entry.animation) previous = std::make_unique<TrackEntry>(std::move(entry));
  entry = {.animation = &animation, .isLooping = isLooping, .previous = std::move(previous)};
  LimitFadingAnimations(entry);
  return entry;
}

TrackEntry* Tracks::Find(int track) {
  const auto found = tracks.find(track);
  return found == tracks.end() ? nullptr : &found->second;
}

void Tracks::Advance(float seconds, Skeleton& skeleton) {
  if (tracks.empty()) return;
  skeleton.ResetPose();
  for (auto& [number, entry] : tracks) {
    AdvanceEntry(entry, seconds);
    Apply(entry, skeleton.GetSkinAttachments(), skeleton.pose, /*recursionDepth=*/0);
  }
  skeleton.Update();
}

// Applies an animation to the pose. During a crossfade, applies the new and the previous animation
// separately, and blends the results. The previous animation may itself still be fading in.
void Tracks::Apply(const TrackEntry& entry, const SkinAttachments& skinAttachments, Pose& pose,
                   std::size_t recursionDepth) {
  if (!entry.previous) return entry.animation->Apply(AnimationTime(entry), skinAttachments, pose);
  if (mixPoses.size() <= recursionDepth) mixPoses.emplace_back();
  Pose& newPose = mixPoses[recursionDepth];
  newPose = pose;
  entry.animation->Apply(AnimationTime(entry), skinAttachments, newPose);
  Apply(*entry.previous, skinAttachments, pose, recursionDepth + 1);
  Blend(pose, newPose, entry.mixTime / entry.mixDuration);
}

}  // namespace Plotvane::Skeletons
