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

/// Selects the backend for this device: Android's player, libvlc or the application's own decoder.
void VideoPlayers::StaticInit() {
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
  if (!backendFactory) StaticInit();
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

/// Releases the backends that are no longer drawn, then advances all videos.
void VideoPlayers::Update(double seconds) {
  for (PendingRelease& pending : pendingReleases) {
    if (pending.framesLeft > 0) {
      --pending.framesLeft;
    } else {
      pending.backend->Release();
      pending.backend.reset();
    }
  }
  std::erase_if(pendingReleases, [](const PendingRelease& pending) { return !pending.backend; });

  // Iterate over a copy of the list, because a load callback may release other players. `Remove` replaces
  // them with null in the copy.
  playersToUpdate = openPlayers;
  for (std::size_t i = 0; i < playersToUpdate.size(); ++i) {
    if (playersToUpdate[i]) playersToUpdate[i]->Update(seconds);
  }
  playersToUpdate.clear();
}

void VideoPlayers::Remove(NativeVideoPlayer& player, Backend backend) {
  std::erase(openPlayers, &player);
  std::ranges::replace(playersToUpdate, &player, nullptr);
  pendingReleases.push_back({std::move(backend)});
}

}  // namespace Plotvane
