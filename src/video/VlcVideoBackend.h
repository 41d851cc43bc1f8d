#pragma once

#include <atomic>
#include <semaphore>

#include "platform/graphics/Graphics.h"
#include "video/NativeVideoPlayer.h"
#include "video/VlcLibrary.h"

namespace Plotvane {

/// Plays through libvlc, which decodes on threads of its own and keeps its own time.
class VlcVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  /// Never chosen by itself: the program's own decoder keeps in step with the frames.
  static bool IsAvailable() { return false; }

  explicit VlcVideoBackend(Graphics& graphics) : graphics(graphics) {}
  ~VlcVideoBackend() override { Release(); }

  std::string_view TypeName() const override { return "VlcVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  bool LoadLocal(const std::string& path, bool loop) override;
  bool LoadUrl(const std::string&, bool) override { return false; }
  bool LoadData(ByteView, bool) override { return false; }
  bool IsReady() override { return texture != nullptr; }
  void SetVolume(float volume) override;
  // Without effect before the first picture, at which the video stands still.
  void Play() override;
  void Pause() override;
  void Stop() override;
  void Update(double seconds) override;
  void Release() override;

 private:
  // Called by libvlc on its threads.
  void* LockFrame(void** planes);
  void UnlockFrame();
  unsigned SetupFormat(char* chroma, unsigned* width, unsigned* height, unsigned* pitches, unsigned* lines);

  Graphics& graphics;
  const VlcLibrary* vlc = nullptr;
  libvlc_instance_t* instance = nullptr;
  libvlc_media_player_t* player = nullptr;
  TexturePtr texture;
  float volume = 1;

  /// Held while libvlc writes a picture, which may end on another thread than it began on. Guards `picture`.
  std::binary_semaphore frameLock{1};
  std::atomic<bool> frameReady = false;
  Image picture{.format = PixelFormat::RGB8};
  /// What the main thread makes the texture of.
  Image shown;
};

}  // namespace Plotvane
