#pragma once

#include <functional>
#include <optional>
#include <string>

#include "media/Media.h"
#include "resources/LoadableResource.h"

namespace Plotvane {

/// A picture file as a texture that bears its path as its name. It is decoded beside the main thread.
class TextureLoader : public LoadableResource<Texture> {
 public:
  /// `prepare` gets the picture on the main thread, while others may still be loading.
  using Prepare = void (*)(Graphics&, const TexturePtr&);
  explicit TextureLoader(Media& media, Prepare prepare = nullptr) : media(media), prepare(prepare) {}

  /// What names a picture of which no more is held than `PictureSizes` expects. All others come in full.
  static KeyParts KeyOfSeen(const std::string& path) { return {path, "seen"}; }

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;
  bool HasAll() const override { return !value || media.pictureSizes.HasExpectedPart(*value); }

  using Callback = std::function<void(TexturePtr)>;
  /// Calls back once, on the main thread, with null when there is no such picture. The texture lives as long
  /// as somebody holds it.
  static void Load(Media& media, const std::string& path, Callback onLoaded);
  struct Options {
    /// Smaller levels help what is often shown far below its size.
    bool makeLevels = false;
    /// Its colours are stored multiplied by alpha: none is brighter than that.
    bool isPremultiplied = false;
    /// The texture may hold less than the file.
    PictureView view = {};
  };
  /// From a provider of the caller's own.
  static void Load(Media& media, const std::string& path, Callback onLoaded, ResourceProvider& provider,
                   const Options& options);
  /// Waits for it. Null when the story's provider doesn't have the file at hand.
  static TexturePtr LoadNow(Media& media, const std::string& path, const PictureView& view);

  /// The picture in a file of any known format, told by its first bytes; none when it is damaged. Any thread
  /// may call.
  static std::optional<Image> Decode(ByteView file, const PictureView& view = {});

 private:
  Media& media;
  const Prepare prepare;
};

}  // namespace Plotvane
