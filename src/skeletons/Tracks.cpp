#include "skeletons/Tracks.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Plotvane::Skeletons {
namespace {

/// Animations that replace each other faster than they fade: of more, the oldest is no longer seen.
constexpr int MostFading = 4;

/// The time within the animation.
float PoseTime(const TrackEntry& entry) {
  const float duration = entry.animation->duration;
  if (!entry.isLooping || duration <= 0) return std::clamp(entry.time, 0.0F, duration);
  const float time = std::fmod(entry.time, duration);
  return time < 0 ? time + duration : time;
}

void MoveOn(TrackEntry& entry, float seconds) {
  entry.time += seconds * entry.timeScale;
  if (!entry.before) return;
  entry.mixTime += seconds;
  if (entry.mixTime >= entry.mixDuration) {
    entry.before.reset();
  } else {
    MoveOn(*entry.before, seconds);
  }
}

}  // namespace

TrackEntry& Tracks::Play(int track, const Animation& animation, bool isLooping) {
  TrackEntry& entry = tracks[track];
  std::unique_ptr<TrackEntry> before;
  if (entry.animation) before = std::make_unique<TrackEntry>(std::move(entry));
  entry = {.animation = &animation, .isLooping = isLooping, .before = std::move(before)};
  TrackEntry* oldest = &entry;
  for (int i = 0; i < MostFading && oldest; ++i) oldest = oldest->before.get();
  if (oldest) oldest->before.reset();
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
    MoveOn(entry, seconds);
    Apply(entry, skeleton.GetOutfit(), skeleton.pose, 0);
  }
  skeleton.Update();
}

void Tracks::Apply(const TrackEntry& entry, const Outfit& outfit, Pose& pose, std::size_t depth) {
  if (!entry.before) return entry.animation->Apply(PoseTime(entry), outfit, pose);
  if (bases.size() <= depth) bases.emplace_back();
  Pose& base = bases[depth];
  base = pose;
  Apply(*entry.before, outfit, pose, depth + 1);
  entry.animation->Apply(PoseTime(entry), outfit, base);
  Blend(pose, base, entry.mixTime / entry.mixDuration);
}

}  // namespace Plotvane::Skeletons
