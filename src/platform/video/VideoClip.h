#pragma once

#include <filesystem>
#include <string>

#include "platform/audio/AudioMixer.h"
#include "platform/graphics/Graphics.h"
#include "platform/tasks/Workers.h"
#include "platform/video/ClipDecoder.h"

namespace Plotvane {

/// Plays a video file with its audio. `Update` must be called once per frame of the application.
class VideoClip {
 public:
  struct Output {
    Graphics& graphics;
    AudioMixer& mixer;
    /// Used to close the decoders of destroyed clips in the background.
    Workers& workers;
    /// Whether to wait for the decoder if a video frame isn't ready in time. Tools and tests need this for
    /// reproducible output. Otherwise, a clip that is slow to decode falls behind.
    bool waitsForDecoder = false;
  };

  /// Starts to load the clip in the background. It doesn't play until `Play` is called. The mixer and the
  /// workers must outlive the clip, and the graphics must outlive the workers.
  VideoClip(const Output& output, const std::filesystem::path& file, bool loop);
  ~VideoClip();
  VideoClip(const VideoClip&) = delete;
  VideoClip& operator=(const VideoClip&) = delete;

  /// Whether loading has finished, successfully or with an error.
  bool IsPrepared() const { return prepared; }
  /// The reason if loading has failed, otherwise empty. Valid once the clip is prepared.
  const std::string& Error() const { return decoder->Error(); }
  /// The texture that always holds the current video frame. Null until the clip is prepared.
  const TexturePtr& Texture() const { return texture; }

  void Play();
  void Pause();
  void Rewind();
  /// `volume`: from 0 to 1. The master volume of the mixer isn't applied to the clip.
  void SetVolume(float volume) { source.SetVolume(volume); }

  /// Advances the clip by `seconds`, the time since the previous call.
  void Update(double seconds);

 private:
  bool TryFinishLoading();
  void UpdateTexture();

  Output output;
  std::shared_ptr<ClipDecoder> decoder;
  AudioSource source;
  TexturePtr texture;
  Image image;
  /// Seconds since the first frame, including previous loop iterations.
  double time = 0;
  bool prepared = false;
  bool playing = false;
};

}  // namespace Plotvane
