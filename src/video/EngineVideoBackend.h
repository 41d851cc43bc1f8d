#pragma once

#include <optional>

#include "video/VideoPlayers.h"

namespace Plotvane {

/// The program's own decoder: works everywhere.
class EngineVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  explicit EngineVideoBackend(const VideoPlayers::Dependencies& dependencies) : dependencies(dependencies) {}

  std::string_view TypeName() const override { return "EngineVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  /// A file without the extension ".mp4" is played from a copy that has it.
  bool LoadLocal(const std::string& path, bool loop) override;
  /// Fetches a ".mp4" whole before it plays.
  bool LoadUrl(const std::string& url, bool loop) override;
  bool LoadData(ByteView, bool) override { return false; }
  /// Also when the preparation failed; there is no texture then.
  bool IsReady() override { return isReady; }
  void SetVolume(float volume) override;
  void Play() override;
  void Pause() override;
  void Stop() override;
  void Update(double seconds) override;
  void Release() override;

 private:
  void Open(const std::filesystem::path& file, bool loop);
  void Fail(const std::string& reason);

  const VideoPlayers::Dependencies& dependencies;
  /// For the log.
  std::string name;
  std::optional<VideoClip> clip;
  TexturePtr texture;
  float volume = 1;
  bool isReady = true;
  std::shared_ptr<bool> alive = std::make_shared<bool>(true);
};

}  // namespace Plotvane
