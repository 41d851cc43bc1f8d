#pragma once

#include <functional>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// A sound file as a clip that bears its path as its name, decoded into memory before the story needs it: for
/// effects and voices. Fetched with `resources.Get<const AudioClip>({path})`.
class AudioClipLoader : public LoadableResource<const AudioClip> {
 public:
  explicit AudioClipLoader(Media& media) : AudioClipLoader(media, false) {}
  ~AudioClipLoader() override { AudioClipLoader::Release(); }

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;
  /// Silences the clip wherever it sounds, then closes its file.
  void Release() override;

  /// The container as the first bytes tell it.
  static AudioFormat DetectFormat(ByteView file);

 protected:
  AudioClipLoader(Media& media, bool streamed) : media(media), streamed(streamed) {}

 private:
  Media& media;
  bool streamed;
};

/// The same, decoded from its file while it plays: for music and ambience.
class AudioResource : public AudioClipLoader {
 public:
  explicit AudioResource(Media& media) : AudioClipLoader(media, true) {}
};

}  // namespace Plotvane
