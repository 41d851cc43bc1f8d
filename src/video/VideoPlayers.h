#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "platform/net/HttpClient.h"
#include "platform/video/VideoClip.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane {

class AndroidDevice;

/// All videos of the program. Chooses what decodes them, sets their common volume and moves them on.
class VideoPlayers {
 public:
  /// What all videos need for playing.
  struct Dependencies {
    VideoClip::Output output;
    /// For copies of videos that were in memory. Its files are closed to other users, so each has a folder of
    /// their own.
    std::filesystem::path cacheFolder;
    /// Without it web addresses can't be played.
    HttpClient* http = nullptr;
    /// Null on everything but an Android device.
    std::shared_ptr<AndroidDevice> android;
  };

  explicit VideoPlayers(Dependencies dependencies) : dependencies(std::move(dependencies)) {}
  /// After the last player.
  ~VideoPlayers();
  VideoPlayers(const VideoPlayers&) = delete;
  VideoPlayers& operator=(const VideoPlayers&) = delete;

  /// Files and addresses are from now on played by the program's own decoder.
  void ForceEngineBackend(bool force) { forceEngine = force; }

  /// A factor for every video.
  void SetGlobalVolume(float volume);
  float GlobalVolume() const { return globalVolume; }

  /// Whether a video is playing that ends by itself.
  bool IsPlayingNonLoopingVideo() const;

  /// Once per frame, with the time that it took.
  void Update(double seconds);

 private:
  friend class NativeVideoPlayer;

  using Backend = std::unique_ptr<NativeVideoPlayer::IBackend>;
  /// A backend that ended. Its texture may still be in use by the frame that is drawn.
  struct Ending {
    Backend backend;
    int framesLeft = 3;
  };

  /// Chooses the kind of backend, once.
  void StaticInit();
  Backend CreateSelectedBackend();
  /// The same unless another kind is forced.
  Backend CreateBackend();
  void Add(NativeVideoPlayer& player) { openPlayers.push_back(&player); }
  void Remove(NativeVideoPlayer& player, Backend backend);

  const Dependencies dependencies;
  std::function<Backend()> creator;
  bool forceEngine = false;
  float globalVolume = 1;
  std::vector<NativeVideoPlayer*> openPlayers;
  /// Those that have their turn in this frame.
  std::vector<NativeVideoPlayer*> updating;
  std::vector<Ending> endings;
};

}  // namespace Plotvane
