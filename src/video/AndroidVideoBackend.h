#pragma once

#include <memory>

#include "platform/graphics/Graphics.h"
#include "video/AndroidDevice.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane {

/// Plays through the player of an Android device. Its pictures never leave the graphics memory.
class AndroidVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  /// `device` is null on other devices.
  static bool IsAvailable(AndroidDevice* device);

  AndroidVideoBackend(AndroidDevice& device, Graphics& graphics) : device(device), graphics(graphics) {}

  std::string_view TypeName() const override { return "AndroidVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  bool LoadLocal(const std::string& path, bool loop) override;
  bool LoadUrl(const std::string&, bool) override { return false; }
  bool LoadData(ByteView bytes, bool loop) override;
  bool IsReady() override { return texture != nullptr; }
  /// The device's player has no volume of its own.
  void SetVolume(float) override {}
  void Play() override { Control("playVideo"); }
  void Pause() override { Control("pauseVideo"); }
  void Stop() override { Control("stopVideo"); }
  void Update(double seconds) override;
  void Release() override;

 private:
  struct Picture;

  bool Open(const char* method, JavaValue video, bool loop);
  void Control(const char* method);
  void RequestPicture();

  AndroidDevice& device;
  Graphics& graphics;
  std::shared_ptr<JavaObject> javaPlayer;
  /// Shared with the thread that draws, which knows it by `eventId`. Null until it is asked for.
  std::shared_ptr<Picture> picture;
  int eventId = -1;
  TexturePtr texture;
  bool javaReady = false;
};

}  // namespace Plotvane
