#include "video/VideoPlayers.h"

#include <algorithm>

#include "base/Log.h"
#include "video/AndroidVideoBackend.h"
#include "video/EngineVideoBackend.h"
#include "video/VlcVideoBackend.h"

namespace Plotvane {

VideoPlayers::~VideoPlayers() {
  for (const PendingRelease& pending : pendingReleases) pending.backend->Release();
}

/// Selects the backend that all players use on this device: Android's player, libvlc or the application's own
/// decoder.
void VideoPlayers::SelectBackend() {
  if (AndroidVideoBackend::IsAvailable(dependencies.android.get())) {
    Log::Info("NativeVideoPlayer: using Android implementation");
    backendFactory = [this] {
      return std::make_unique<AndroidVideoBackend>(*dependencies.android, dependencies.output.graphics);
    };
  } else if (VlcVideoBackend::IsAvailable()) {
    Log::Info("NativeVideoPlayer: using VLC implementation");
    backendFactory = [this] { return std::make_unique<VlcVideoBackend>(dependencies.output.graphics); };
  } else {
    Log::Info("NativeVideoPlayer: using Engine implementation");
    backendFactory = [this] { return std::make_unique<EngineVideoBackend>(dependencies); };
  }
}

VideoPlayers::Backend VideoPlayers::CreateSelectedBackend() {
  if (!backendFactory) SelectBackend();
  return backendFactory();
}

VideoPlayers::Backend VideoPlayers::CreateBackend() {
  return forceEngine ? std::make_unique<EngineVideoBackend>(dependencies) : CreateSelectedBackend();
}

void VideoPlayers::SetGlobalVolume(float volume) {
  globalVolume = volume;
  for (NativeVideoPlayer* player : openPlayers) player->ApplyVolume();
}

bool VideoPlayers::IsPlayingNonLoopingVideo() const {
  return std::ranges::any_of(
      openPlayers, [](const NativeVideoPlayer* player) { return player->IsPlaying() && !player->isLooping; });
}

void VideoPlayers::Update(double seconds) {
  ReleaseUnusedBackends();
  // Iterate over a copy of the list, because a load callback may open or release other players. If it
  // releases one, `Remove` replaces that player with null in the copy.
  playersToUpdate = openPlayers;
  for (NativeVideoPlayer* const player : playersToUpdate) {
    if (player) player->Update(seconds);
  }
  playersToUpdate.clear();
}

/// Releases the backends whose textures are no longer drawn.
void VideoPlayers::ReleaseUnusedBackends() {
  // The first backend in the queue has waited longest: if it can't be released yet, no other can.
  while (!pendingReleases.empty() && pendingReleases.front().framesLeft == 0) {
    pendingReleases.front().backend->Release();
    pendingReleases.pop_front();
  }
  for (PendingRelease& pending : pendingReleases) --pending.framesLeft;
}

void VideoPlayers::Remove(NativeVideoPlayer& player, Backend backendToRelease) {
  std::erase(openPlayers, &player);
  std::ranges::replace(playersToUpdate, &player, nullptr);
  pendingReleases.push_back({std::move(backendToRelease)});
}

}  // namespace Plotvane
