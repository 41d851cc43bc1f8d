#pragma once

#include <functional>
#include <optional>
#include <string>

#include "media/Media.h"
#include "story/LoadableResource.h"

namespace Plotvane {

/// A picture file as a texture that bears its path as its name. It is decoded beside the main thread.
class TextureLoader : public LoadableResource<Texture> {
 public:
  /// `prepare` gets the picture on the main thread, while others may still be loading.
  using Prepare = void (*)(Graphics&, const TexturePtr&);
  explicit TextureLoader(Media& media, Prepare prepare = nullptr) : media(media), prepare(prepare) {}

  void Load(const KeyParts& keyParts, std::function<void()> onLoaded) override;

  using Callback = std::function<void(TexturePtr)>;
  /// Calls back once, on the main thread, with null when there is no such picture. The texture lives as long
  /// as somebody holds it.
  static void Load(Media& media, const std::string& path, Callback onLoaded);
  struct Options {
    /// Smaller levels help what is often shown far below its size.
    bool makeLevels = false;
    /// In how many pixels the picture is shown: its texture may hold fewer than the file then.
    std::optional<Vec2> shown = {};
  };
  /// From a provider of the caller's own.
  static void Load(Media& media, const std::string& path, Callback onLoaded, ResourceProvider& provider,
                   const Options& options);

  /// The picture in a file of any known format, told by its first bytes; none when it is damaged. Any thread
  /// may call.
  static std::optional<Image> Decode(ByteView file, std::optional<Vec2> shown = {});

 private:
  Media& media;
  const Prepare prepare;
};

}  // namespace Plotvane
