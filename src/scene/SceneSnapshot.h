#pragma once

#include <functional>

#include "platform/graphics/Graphics.h"

namespace Plotvane {

/// Creates render targets for images of the scene and of its objects. Their size and pixel format depend on
/// the memory of the device.
struct SceneSnapshot {
  struct Options {
    /// Uses a 16-bit format on all devices, not only on those with little memory.
    bool forceCompact = false;
    bool withAlpha = false;
  };
  struct Device {
    int maximumTextureSize;
    int memoryMegabytes;
  };
  struct Size {
    int width, height;
    bool operator==(const Size&) const = default;
  };

  /// Returns a render target that may be smaller than requested. It returns to the pool when its last owner
  /// releases it.
  static RenderTargetPtr Create(Graphics& graphics, int width, int height, const Options& options);

  /// Calls `draw` with a painter for `target`.
  ///
  /// If the pixel format of `target` isn't suitable for blending, the painter draws to a temporary render
  /// target, and the result is copied. `needsFloatRenderTarget`: see `Node::NeedsFloatRenderTarget`.
  static void Render(Graphics& graphics, const RenderTargetPtr& target, const Camera& camera,
                     bool needsFloatRenderTarget, const std::function<void(Painter&)>& draw);

  /// Copies an image to a render target that may have another pixel format.
  static void CopyImage(Graphics& graphics, const RenderTargetPtr& image, const RenderTargetPtr& target);

  /// Reduces the size to what the device supports. Keeps the aspect ratio.
  static Size LimitSize(Size requested, const Device& device);

 private:
  static PixelFormat ChooseFormat(const Options& options, const Device& device);
};

}  // namespace Plotvane
