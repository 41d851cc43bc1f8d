#pragma once

#include <atomic>
#include <semaphore>

#include "platform/graphics/Graphics.h"
#include "video/NativeVideoPlayer.h"
#include "video/VlcLibrary.h"

namespace Plotvane {

/// Plays videos with libvlc, which decodes on its own threads and follows its own clock instead of the
/// application's frames.
class VlcVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  /// Always false, so that `EngineVideoBackend` is used instead: it synchronizes videos with the
  /// application's frames.
  static bool IsAvailable() { return false; }

  explicit VlcVideoBackend(Graphics& graphics) : graphics(graphics) {}
  ~VlcVideoBackend() override { Release(); }

  std::string_view TypeName() const override { return "VlcVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  bool LoadLocal(const std::string& path, bool loop) override;
  bool LoadUrl(const std::string& /*url*/, bool /*loop*/) override { return false; }
  bool LoadData(ByteView /*bytes*/, bool /*loop*/) override { return false; }
  bool IsReady() override { return texture != nullptr; }
  void SetVolume(float volume) override;

  // After loading, the video is paused at its first frame. Until that frame is available, `Play`, `Pause` and
  // `Stop` have no effect.
  void Play() override;
  void Pause() override;
  void Stop() override;

  void Update(double seconds) override;
  void Release() override;

 private:
  bool CreatePlayer(const std::string& path, bool loop);
  void SetCallbacks();
  // Called by libvlc on its own threads.
  void* LockFrame(void** planes);
  void UnlockFrame();
  unsigned SetupFormat(char* chroma, unsigned* width, unsigned* height, unsigned* pitches, unsigned* lines);
  /// Sets the size of `decodedFrame`.
  void AllocateFrame(int width, int height);

  Graphics& graphics;
  const VlcLibrary* vlc = nullptr;
  libvlc_instance_t* instance = nullptr;
  libvlc_media_player_t* player = nullptr;
  TexturePtr texture;
  float volume = 1;

  /// Guards `decodedFrame`. Not a mutex, because libvlc may lock and unlock a frame on different threads.
  std::binary_semaphore frameLock{1};
  /// Whether `decodedFrame` is newer than the texture.
  std::atomic<bool> hasNewFrame = false;
  /// libvlc writes its frames here.
  Image decodedFrame{.format = PixelFormat::RGB8};
  /// A copy of the decoded frame for the main thread.
  Image shownFrame;
};

}  // namespace Plotvane
