#pragma once

#include <functional>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// Loads a sound file and decodes it into memory: for sound effects and voices, which must start without
/// delay. The clip's name is its path. Get it with `resources.Get<const AudioClip>({path})`.
class AudioClipLoader : public LoadableResource<const AudioClip> {
 public:
  explicit AudioClipLoader(Media& media) : AudioClipLoader(media, /*isStreamed=*/false) {}
  ~AudioClipLoader() override { AudioClipLoader::Release(); }

  void Load(const ResourceKey& key, std::function<void()> onLoaded) override;
  /// Also stops all playbacks of the clip.
  void Release() override;

  /// Detects the format of a sound file by its first bytes.
  static AudioFormat DetectFormat(ByteView file);

 protected:
  AudioClipLoader(Media& media, bool isStreamed) : media(media), isStreamed(isStreamed) {}

 private:
  struct PendingClip;
  using PendingClipPtr = std::shared_ptr<PendingClip>;
  using Callback = std::function<void()>;

  // `Download` and `LoadFromResourceProvider` call `onFinished` on the main thread, even after an error. They
  // are static because the loader may be destroyed before they finish.
  static void Download(Media& media, const PendingClipPtr& pending, const std::string& url,
                       const Callback& onFinished);
  static void LoadFromResourceProvider(Media& media, const PendingClipPtr& pending,
                                       const Callback& onFinished);

  Media& media;
  bool isStreamed;
};

/// Like `AudioClipLoader`, but keeps the encoded file in memory and decodes it during playback: for music and
/// ambience, whose decoded samples would take up too much memory.
class AudioResource : public AudioClipLoader {
 public:
  explicit AudioResource(Media& media) : AudioClipLoader(media, /*isStreamed=*/true) {}
};

}  // namespace Plotvane
