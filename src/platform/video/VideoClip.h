#pragma once

#include <filesystem>
#include <string>

#include "platform/audio/AudioMixer.h"
#include "platform/graphics/Graphics.h"
#include "platform/video/ClipDecoder.h"

namespace Plotvane {

/// Plays a clip, pictures and sound, in step with the frames of the program.
class VideoClip {
 public:
  struct Output {
    Graphics& graphics;
    AudioMixer& mixer;
    /// Whether frames wait until their image is decoded. For programs whose frames don't follow the real
    /// clock, so that they always draw the same. Otherwise a clip that is slow to decode falls behind.
    bool waitsForDecoder = false;
  };

  /// Begins to prepare the clip, which does not play yet. The output must outlive it.
  VideoClip(const Output& output, const std::filesystem::path& file, bool loop);

  /// Whether the first picture is there, or it is known that none will come.
  bool IsPrepared() const { return prepared; }
  /// Why a prepared clip has no picture.
  const std::string& Error() const { return decoder.Error(); }
  /// All pictures appear in the same one. Null until prepared.
  const TexturePtr& Texture() const { return texture; }

  void Play();
  void Pause();
  /// Back to the first picture.
  void Rewind();
  /// From 0 to 1; the mixer's master level does not touch it.
  void SetVolume(float volume) { source.SetVolume(volume); }

  /// Once per frame, with the time that it took.
  void Update(double seconds);

 private:
  Output output;
  ClipDecoder decoder;
  AudioSource source;
  TexturePtr texture;
  Image picture;
  double time = 0;
  bool prepared = false;
  bool playing = false;
};

}  // namespace Plotvane
