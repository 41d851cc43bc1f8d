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
/// to save memory. `AnnounceVisibility` must be called before an image is loaded; otherwise it's loaded as a
/// whole.
class TextureStreamer {
 public:
  explicit TextureStreamer(Media& media) : media(media) {}

  /// Extends the area and the size at which the image is expected to be visible. If the loaded texture isn't
  /// sufficient, reloads the image in the background and then replaces the texture's pixels.
  void AnnounceVisibility(const std::string& path, const ImageVisibility& visibility);
  /// Whether the texture contains the whole area that is expected to be visible, at any resolution.
  bool HasExpectedArea(const Texture& texture) const;
  /// Calls `onLoaded` when the texture contains the expected area, or when that can't be loaded.
  void LoadExpectedPixels(const TexturePtr& texture, std::function<void()> onLoaded);
  /// Call this before the image is drawn, with its current visibility. Prefetches areas that may become
  /// visible soon. Returns whether the image can be drawn now. If not, call `LoadFullImage` first.
  bool PrepareToDraw(const TexturePtr& texture, const ImageVisibility& visibility);
  /// Loads the whole image on the main thread before it returns.
  void LoadFullImage(const TexturePtr& texture);

  /// The area and size at which the image is expected to be visible, by default the whole image at full size.
  ImageVisibility ExpectedVisibility(const std::string& path) const;
  /// Call this when a texture of the image has been loaded. It receives all pixels that are loaded later.
  void SetTexture(const std::string& path, const TexturePtr& texture);

 private:
  struct StreamedImage {
    ImageVisibility expectedVisibility{.sizeOnScreen = {}, .area = {}};
    /// Empty until the image has been loaded for the first time.
    std::optional<std::weak_ptr<Texture>> texture;
    /// Whether more pixels are being loaded for the texture.
    bool isLoading = false;
    /// Called when loading has finished, also after an error.
    std::vector<std::function<void()>> callbacks;
    /// Whether the last attempt to load the expected pixels has failed. The next `AnnounceVisibility` tries
    /// again.
    bool hasFailed = false;
    /// Whether `LoadFullImage` couldn't load the image immediately, for example because it must be downloaded
    /// again. Missing areas are then loaded in the background.
    bool mustBeDownloaded = false;

    /// Whether this entry can be removed: its texture has been destroyed and no callback is pending.
    /// Callbacks can outlive the texture, because an image can have several textures.
    bool IsUnused() const { return texture && texture->expired() && callbacks.empty(); }
    /// Returns null if the image hasn't been loaded yet or its texture has been destroyed.
    TexturePtr GetTexture() const { return texture ? texture->lock() : nullptr; }
  };

  /// Returns null if the image has no entry in `images`.
  StreamedImage* FindImage(const std::string& path);
  /// Returns the entry of the image in `images`, which is created if necessary.
  StreamedImage& ExtendExpectedVisibility(const std::string& path, const ImageVisibility& visibility);
  /// Reloads the image in the background if its texture has a smaller area or a lower resolution than
  /// expected.
  void LoadMissingPixels(const std::string& path);
  void ReloadTexture(const std::string& path, const TexturePtr& texture,
                     const ImageVisibility& expectedVisibility);
  void HandleReload(const std::string& path, const TexturePtr& texture, const TexturePtr& newTexture,
                    const ImageVisibility& expectedVisibility);
  void FinishLoading(const std::string& path, bool hasFailed);
  /// Loads more pixels if the image is about to show an area that isn't loaded, or has grown on screen.
  void PrefetchPixels(const TexturePtr& texture, const ImageVisibility& visibility);

  Media& media;
  std::map<std::string, StreamedImage> images;
};

}  // namespace Plotvane
