#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/Codecs.h"
#include "platform/graphics/Texture.h"

namespace Plotvane {

class VideoPlayers;

/// Plays one video into a texture, whatever decodes it.
class NativeVideoPlayer {
 public:
  class IBackend;

  explicit NativeVideoPlayer(VideoPlayers& players) : players(players) {}
  /// Releases without calling back.
  ~NativeVideoPlayer();
  NativeVideoPlayer(const NativeVideoPlayer&) = delete;
  NativeVideoPlayer& operator=(const NativeVideoPlayer&) = delete;

  /// Opens a local file or a web address in place of what was open. False when it can't be played. `onLoad`
  /// runs once, when the first picture is there or it is known that none will come; then `Texture` tells. It
  /// also runs when the load fails, except for an empty path.
  bool Load(const std::string& path, bool loop, std::function<void()> onLoad);
  /// The same for a video in memory.
  bool LoadData(ByteView bytes, bool loop, std::function<void()> onLoad);

  // What is asked for before the first picture is there counts from then on.
  void Play();
  void Pause();
  /// Back to the beginning.
  void Stop();
  /// Ends the video. The player may load another one.
  void Release();

  /// A part of the volume of all videos.
  void SetVolume(float value);
  float Volume() const { return volume; }

  /// All pictures appear in the same texture; null before the first one.
  const TexturePtr& Texture() const { return texture; }
  int Width() const { return texture ? texture->Width() : 0; }
  int Height() const { return texture ? texture->Height() : 0; }
  bool IsLoaded() const { return backend != nullptr; }
  bool IsPlaying() const { return playing && ready; }

 private:
  friend class VideoPlayers;

  void Begin(std::unique_ptr<IBackend> opened, std::function<void()> whenLoaded);
  void ApplyVolume();
  void ReportLoaded();
  void Update(double seconds);

  VideoPlayers& players;
  std::unique_ptr<IBackend> backend;
  TexturePtr texture;
  std::function<void()> onLoad;
  float volume = 1;
  bool isRepeated = false;
  /// What the caller wants.
  bool playing = false;
  /// False while the first picture is awaited.
  bool ready = true;
};

/// What decodes a video. Each load gets a new one.
class NativeVideoPlayer::IBackend {
 public:
  virtual ~IBackend() = default;

  /// For the log.
  virtual std::string_view TypeName() const = 0;

  virtual TexturePtr GetTexture() = 0;
  // Exactly one of these is called, once. False when it is unsupported or fails; then nothing is held.
  virtual bool LoadLocal(const std::string& path, bool loop) = 0;
  virtual bool LoadUrl(const std::string& url, bool loop) = 0;
  virtual bool LoadData(ByteView bytes, bool loop) = 0;
  /// Whether `GetTexture` can be asked for the first picture.
  virtual bool IsReady() = 0;
  /// From 0 to 1.
  virtual void SetVolume(float volume) = 0;
  virtual void Play() = 0;
  virtual void Pause() = 0;
  virtual void Stop() = 0;
  /// Once per frame from the load to the release.
  virtual void Update(double seconds) = 0;
  /// The last call.
  virtual void Release() = 0;
};

}  // namespace Plotvane
