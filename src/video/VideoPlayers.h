#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "platform/net/HttpClient.h"
#include "platform/video/VideoClip.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane {

class AndroidDevice;

/// Manages all video players: selects their backend, sets the global volume and updates them.
class VideoPlayers {
 public:
  struct Dependencies {
    VideoClip::Output output;
    /// For temporary copies of videos. Each user of the device needs a separate folder, because only the user
    /// who has created a file can read it.
    std::filesystem::path cacheFolder;
    /// Null if videos can't be played from URLs.
    HttpClient* http = nullptr;
    /// Null except on Android.
    std::shared_ptr<AndroidDevice> android;
  };

  explicit VideoPlayers(Dependencies dependencies) : dependencies(std::move(dependencies)) {}
  /// All players must have been destroyed.
  ~VideoPlayers();
  VideoPlayers(const VideoPlayers&) = delete;
  VideoPlayers& operator=(const VideoPlayers&) = delete;

  /// `force`: whether to play all videos from files and URLs with `EngineVideoBackend`. Only affects videos
  /// that are loaded afterwards.
  void ForceEngineBackend(bool force) { forceEngine = force; }

  /// Sets the master volume. Each video's own volume is multiplied by it.
  void SetGlobalVolume(float volume);
  float GlobalVolume() const { return globalVolume; }

  bool IsPlayingNonLoopingVideo() const;

  /// Must be called once per frame with the elapsed time.
  void Update(double seconds);

 private:
  friend class NativeVideoPlayer;

  using Backend = std::unique_ptr<NativeVideoPlayer::IBackend>;
  /// A backend that no longer belongs to a player. It is released some frames later, because the frame that
  /// is being drawn may still use its texture.
  struct PendingRelease {
    Backend backend;
    int framesLeft = 3;
  };

  void SelectBackend();
  Backend CreateSelectedBackend();
  /// Creates a backend of the selected type, or an `EngineVideoBackend` if that is forced.
  Backend CreateBackend();
  void Add(NativeVideoPlayer& player) { openPlayers.push_back(&player); }
  /// Removes a player that has closed its video. The backend of the video is released some frames later.
  void Remove(NativeVideoPlayer& player, Backend backendToRelease);
  void ReleaseUnusedBackends();

  const Dependencies dependencies;
  /// Creates a backend of the selected type. Empty until the first video is loaded.
  std::function<Backend()> backendFactory;
  bool forceEngine = false;
  float globalVolume = 1;
  std::vector<NativeVideoPlayer*> openPlayers;
  /// The players over which `Update` is iterating. Empty outside of `Update`.
  std::vector<NativeVideoPlayer*> playersToUpdate;
  std::deque<PendingRelease> pendingReleases;
};

}  // namespace Plotvane
