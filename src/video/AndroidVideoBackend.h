#pragma once

#include <memory>

#include "platform/graphics/Graphics.h"
#include "video/AndroidDevice.h"
#include "video/NativeVideoPlayer.h"

namespace Plotvane {

/// Plays videos with the native player of an Android device, which writes its frames directly to a GL
/// texture.
class AndroidVideoBackend : public NativeVideoPlayer::IBackend {
 public:
  /// `device` is null if the application doesn't run on Android.
  static bool IsAvailable(AndroidDevice* device);

  AndroidVideoBackend(AndroidDevice& device, Graphics& graphics) : device(device), graphics(graphics) {}

  std::string_view TypeName() const override { return "AndroidVideoBackend"; }
  TexturePtr GetTexture() override { return texture; }
  bool LoadLocal(const std::string& path, bool loop) override;
  bool LoadUrl(const std::string& /*url*/, bool /*loop*/) override { return false; }
  bool LoadData(ByteView bytes, bool loop) override;
  bool IsReady() override { return texture != nullptr; }
  /// Has no effect: the device's player can't change the volume.
  void SetVolume(float) override {}
  void Play() override { CallPlayer("playVideo"); }
  void Pause() override { CallPlayer("pauseVideo"); }
  void Stop() override { CallPlayer("stopVideo"); }
  void Update(double seconds) override;
  void Release() override;

 private:
  class FrameTexture;

  /// `javaMethod`: the method of the Java player that loads the video.
  bool Open(const char* javaMethod, JavaValue pathOrData, bool loop);
  /// Calls a method of the Java player without arguments. Logs an error if it fails.
  void CallPlayer(const char* method);
  bool IsPlayerReady();
  /// Creates `frameTexture` and asks the render thread to create its GL texture. Does nothing if the Java
  /// player doesn't know the size of the video yet. Throws a `std::exception` if the Java player fails.
  void CreateFrameTexture();
  /// Asks the render thread to copy the current frame of the video to the GL texture.
  void UpdateFrameTexture();
  /// Sets `texture`, which wraps the GL texture. Does nothing until the render thread has created the GL
  /// texture.
  void WrapGlTexture();
  void ReleaseJavaPlayer();

  AndroidDevice& device;
  Graphics& graphics;
  std::shared_ptr<JavaObject> javaPlayer;
  /// The GL texture that receives the frames. Shared with the render thread. Null until the Java player knows
  /// the size of the video.
  std::shared_ptr<FrameTexture> frameTexture;
  /// Identifies `frameTexture` in the callbacks on the render thread.
  int textureId = -1;
  /// Wraps the GL texture for drawing. Null until the render thread has created the GL texture.
  TexturePtr texture;
  /// The latest result of `IsPlayerReady`.
  bool isPlayerReady = false;
};

}  // namespace Plotvane
