#pragma once

#include "platform/graphics/Graphics.h"

namespace Plotvane {

/// Targets for pictures of the scene and of objects, no larger than the device bears. They come from the pool
/// and return there when their last owner lets go.
struct SceneSnapshot {
  struct Options {
    /// 16 bits a pixel; otherwise only devices with little memory get these.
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

  static RenderTargetPtr Create(Graphics& graphics, int width, int height, const Options& options);

  /// Draws the finished picture into the target. Nothing else is ever painted in a compact one, which would
  /// add up what it rounds off.
  static void Fill(Graphics& graphics, const RenderTargetPtr& target, const RenderTargetPtr& picture);

  /// Reduces the size to what the device supports. Keeps the aspect ratio.
  static Size LimitSize(Size wanted, const Device& device);

 private:
  static PixelFormat Format(const Options& options, const Device& device);
};

}  // namespace Plotvane
