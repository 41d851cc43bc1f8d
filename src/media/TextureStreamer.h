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

/// Texture streaming: to save memory, loads images no larger than they appear on screen, and without their
/// invisible areas. Call `AddPredictedVisibility` before an image is loaded; otherwise the whole image is
/// loaded.
class TextureStreamer {
 public:
  explicit TextureStreamer(Media& media) : media(media) {}

  /// Announces an area of an image that will be visible, and the image's size on screen. Earlier
  /// announcements stay valid. If the image's texture lacks some of the pixels, loads them in the background.
  void AddPredictedVisibility(const std::string& path, const ImageVisibility& visibility);
  /// Whether the texture contains the area that is expected to be visible, at any resolution.
  bool CoversPredictedVisibleArea(const Texture& texture) const;
  /// Loads the pixels that will probably be visible but are missing in the texture. Then calls `onLoaded`,
  /// even after an error. If no pixels are missing, calls it immediately.
  void LoadMissingImageData(const TexturePtr& texture, std::function<void()> onLoaded);
  /// Call this before drawing the image, with its current visibility. Returns false if `LoadFullImage` must
  /// be called first. Also prefetches areas that may become visible soon.
  bool TryPrepareToDraw(const TexturePtr& texture, const ImageVisibility& visibility);
  /// Blocks the main thread until the whole image is loaded.
  void LoadFullImage(const TexturePtr& texture);

  /// Returns the area and the size at which the image is expected to be visible. Returns the whole image at
  /// full size if `AddPredictedVisibility` wasn't called for it.
  ImageVisibility PredictedVisibility(const std::string& path) const;
  /// Sets the texture that is updated when a larger area or a higher resolution of the image is loaded.
  void SetTexture(const std::string& path, const TexturePtr& texture);

 private:
  struct StreamedImage {
    ImageVisibility predictedVisibility{.sizeOnScreen = {}, .area = {}};
    /// Empty until the image has been loaded for the first time.
    std::optional<std::weak_ptr<Texture>> texture;
    /// Whether a larger area or a higher resolution of the image is being loaded.
    bool isLoading = false;
    /// Called when loading has finished, also after an error.
    std::vector<std::function<void()>> callbacks;
    /// Whether the last attempt to load missing pixels has failed. The next `AddPredictedVisibility` tries
    /// again.
    bool hasFailed = false;
    /// Whether the last call of `LoadFullImage` has failed, for example because the file must be downloaded
    /// again. Missing areas are then loaded in the background.
    bool hasFullLoadFailed = false;

    /// Returns null if the image hasn't been loaded yet or its texture has been destroyed.
    TexturePtr GetTexture() const { return texture ? texture->lock() : nullptr; }
  };

  /// Whether the entry of an image can be removed: its texture has been destroyed and no callback is pending.
  /// Callbacks can outlive the texture, because an image can have several textures.
  static bool IsImageUnused(const StreamedImage& image) {
    return image.texture && image.texture->expired() && image.callbacks.empty();
  }
  /// Returns null if the image has no entry in `images`.
  StreamedImage* FindImage(const std::string& path);
  void RequestPixels(const std::string& path, const ImageVisibility& visibility);
  /// Reloads the image in the background if its texture has a smaller area or a lower resolution than
  /// predicted.
  void ReloadIfImageDataIsMissing(const std::string& path);
  void ReloadTexture(const std::string& path, const TexturePtr& texture,
                     const ImageVisibility& predictedVisibility);
  void HandleReload(const std::string& path, const TexturePtr& texture, const TexturePtr& newTexture,
                    const ImageVisibility& predictedVisibility);
  void FinishLoading(const std::string& path, bool hasFailed);
  /// Whether the last call of `LoadFullImage` for this image has failed.
  bool HasFullLoadFailed(const std::string& path);
  void RequestPixelsFor(const TexturePtr& texture, const ImageVisibility& visibility);
  void PrefetchForNextFrames(const TexturePtr& texture, const ImageVisibility& visibility);

  Media& media;
  std::map<std::string, StreamedImage> images;
};

}  // namespace Plotvane
