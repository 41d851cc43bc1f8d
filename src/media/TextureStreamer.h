#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "media/ImageVisibility.h"
#include "platform/graphics/Texture.h"

namespace Plotvane {

class Media;

/// Texture streaming: loads images no larger than they appear on screen, and without their invisible areas,
/// to save memory. `ExpectVisible` must be called before an image is loaded; otherwise it's loaded as a
/// whole.
class TextureStreamer {
 public:
  explicit TextureStreamer(Media& media) : media(media) {}

  /// Announces that the image will also be visible like this. If the loaded texture isn't sufficient, the
  /// image is loaded again, and the texture gets the new pixels when they're ready.
  void ExpectVisible(const std::string& path, const ImageVisibility& view);
  /// Whether the texture contains the whole area that is expected to be visible, in whatever resolution.
  bool HasExpectedPart(const Texture& texture) const;
  /// Calls `onFetched` when the texture contains that area, or when it can't be loaded.
  void LoadExpectedPart(const TexturePtr& texture, std::function<void()> onFetched);
  /// Call when the image is visible like this now. Loads in advance what may become visible soon. Returns
  /// false if an area is already visible, but not loaded: call `LoadWhole` then.
  bool UpdateVisibility(const TexturePtr& texture, const ImageVisibility& view);
  /// Loads the whole image before it returns.
  void LoadWhole(const TexturePtr& texture);

  /// What `ExpectVisible` has announced for an image.
  ImageVisibility ExpectedVisibility(const std::string& path) const;
  void OnLoaded(const std::string& path, const TexturePtr& texture);

 private:
  struct Picture {
    ImageVisibility view{{}, {}};
    /// None before it was loaded.
    std::optional<std::weak_ptr<Texture>> texture;
    bool comesAnew = false;
    /// No more of it is to be had: until the next state expects it, nobody asks for it again.
    bool isMissing = false;
    std::vector<std::function<void()>> waiting;
    /// Its file can't be read at once: it may have to come from the server once more.
    bool isLate = false;

    /// Whoever waits may have another texture of it.
    bool IsGone() const { return texture && texture->expired() && waiting.empty(); }
  };

  Picture& Widen(const std::string& path, const ImageVisibility& view);
  /// Loads the picture anew when it has less than is expected of it.
  void Fetch(const std::string& path);
  void Exchange(const std::string& path, const std::weak_ptr<Texture>& old, const ImageVisibility& asked,
                const TexturePtr& better);

  Media& media;
  std::map<std::string, Picture> pictures;
};

}  // namespace Plotvane
