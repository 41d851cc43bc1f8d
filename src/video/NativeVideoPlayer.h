#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/Codecs.h"
#include "platform/graphics/Texture.h"

namespace Plotvane {

class VideoPlayers;

/// Plays one video into a texture. A backend decodes the video.
class NativeVideoPlayer {
 public:
  class IBackend;

  explicit NativeVideoPlayer(VideoPlayers& manager) : manager(manager) {}
  /// Releases the video without calling `onLoaded`.
  ~NativeVideoPlayer();
  NativeVideoPlayer(const NativeVideoPlayer&) = delete;
  NativeVideoPlayer& operator=(const NativeVideoPlayer&) = delete;

  /// Releases the previous video and starts to load a local file or a URL. Returns false if that fails.
  ///
  /// `onLoaded` is called once, even if `Load` returns false: when the first frame is available, when loading
  /// fails or when the video is released. In the last two cases, `Texture` returns null. If the path is
  /// empty, `onLoaded` isn't called.
  bool Load(const std::string& path, bool loop, std::function<void()> onLoaded);
  /// Like `Load`, for a video in memory.
  bool LoadData(ByteView bytes, bool loop, std::function<void()> onLoaded);

  // If the video is still loading, `Play`, `Pause` and `Stop` determine whether it starts to play afterwards.
  void Play();
  void Pause();
  /// Pauses the video and returns to its start.
  void Stop();
  /// Closes the video. The player can then load another one.
  void Release();

  /// The video's own volume from 0 to 1, which is multiplied by the global volume.
  void SetVolume(float value);
  float Volume() const { return volume; }

  /// Returns the texture that shows the current frame. It stays the same for the whole video. Null before the
  /// first frame.
  const TexturePtr& Texture() const { return texture; }
  int Width() const { return texture ? texture->Width() : 0; }
  int Height() const { return texture ? texture->Height() : 0; }
  bool IsLoaded() const { return backend != nullptr; }
  bool IsPlaying() const { return isPlayRequested && !isWaitingForFirstFrame; }

 private:
  friend class VideoPlayers;

  std::unique_ptr<IBackend> OpenBackend(const std::string& path, bool loop);
  bool LoadViaTemporaryFile(ByteView bytes, bool loop, std::function<void()> onLoaded);
  void StartLoading(std::unique_ptr<IBackend> newBackend, std::function<void()> onLoaded);
  void ApplyVolume();
  void CallLoadCallback();
  void Update(double seconds);

  VideoPlayers& manager;
  std::unique_ptr<IBackend> backend;
  TexturePtr texture;
  /// The `onLoaded` of the current video. Empty after it was called.
  std::function<void()> loadCallback;
  float volume = 1;
  bool isLooping = false;
  bool isPlayRequested = false;
  bool isWaitingForFirstFrame = false;
};

/// Decodes one video. Every load creates a new backend.
class NativeVideoPlayer::IBackend {
 public:
  virtual ~IBackend() = default;

  /// The name for log messages.
  virtual std::string_view TypeName() const = 0;

  virtual TexturePtr GetTexture() = 0;

  // Exactly one of the following three functions is called, and only once. They return false if they aren't
  // supported or the video can't be loaded. In that case, the backend must have released all its resources.
  virtual bool LoadLocal(const std::string& path, bool loop) = 0;
  virtual bool LoadUrl(const std::string& url, bool loop) = 0;
  virtual bool LoadData(ByteView bytes, bool loop) = 0;

  /// Whether `GetTexture` returns the first frame. Also true if loading has failed; the texture is then null.
  virtual bool IsReady() = 0;
  /// `volume`: from 0 to 1.
  virtual void SetVolume(float volume) = 0;
  virtual void Play() = 0;
  virtual void Pause() = 0;
  virtual void Stop() = 0;
  /// Called once per frame, from loading until `Release`.
  virtual void Update(double seconds) = 0;
  /// Frees all resources. No other function is called afterwards.
  virtual void Release() = 0;
};

}  // namespace Plotvane
