#pragma once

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

  /// Returns the render target to which a scene or an object must be drawn before `CopyImage` copies the
  /// result to `target`. This is `target` itself if it has a suitable pixel format. Otherwise, it is a
  /// temporary one: some blend modes need floating-point colors, and in a 16-bit format, each blended layer
  /// would add its own rounding error.
  static RenderTargetPtr AcquireDrawingTarget(Graphics& graphics, const RenderTargetPtr& target,
                                              bool needsFloatRenderTarget);

  /// Copies a finished image to `target`. Does nothing if it was drawn directly to `target`.
  static void CopyImage(Graphics& graphics, const RenderTargetPtr& image, const RenderTargetPtr& target);

  /// Reduces the size to what the device supports. Keeps the aspect ratio.
  static Size LimitSize(Size requested, const Device& device);

 private:
  static PixelFormat ChooseFormat(const Options& options, const Device& device);
};

}  // namespace Plotvane
