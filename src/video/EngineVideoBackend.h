#pragma once

#include <optional>

#include "video/VideoPlayers.h"

namespace Plotvane {

/// Plays videos with the application's own decoder, which is available on all devices.
class EngineVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  explicit EngineVideoBackend(const VideoPlayers::Dependencies& dependencies) : dependencies(dependencies) {}

  std::string_view TypeName() const override { return "EngineVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  /// Files without the extension ".mp4" are copied to a temporary file that has it.
  bool LoadLocal(const std::string& path, bool loop) override;
  /// Downloads the whole file before playback. Only for URLs that end with ".mp4".
  bool LoadUrl(const std::string& url, bool loop) override;
  bool LoadData(ByteView /*bytes*/, bool /*loop*/) override { return false; }
  bool IsReady() override { return isReady; }
  void SetVolume(float volume) override;
  void Play() override;
  void Pause() override;
  void Stop() override;
  void Update(double seconds) override;
  void Release() override;

 private:
  /// Returns false if the file can't be copied.
  bool OpenTemporaryCopy(const std::string& path, bool loop);
  void OnDownloaded(const HttpResponse& response, bool loop);
  void Open(const std::filesystem::path& file, bool loop);
  /// Logs an error and ends loading: `IsReady` then returns true, although there is no texture.
  void Fail(const std::string& reason);

  const VideoPlayers::Dependencies& dependencies;
  /// The path or URL of the video. Only used in log messages.
  std::string name;
  std::optional<VideoClip> clip;
  TexturePtr texture;
  float volume = 1;
  bool isReady = true;
  /// Reset when the backend is released, so that a download that ends later is ignored.
  std::shared_ptr<char> aliveToken = std::make_shared<char>();
};

}  // namespace Plotvane
