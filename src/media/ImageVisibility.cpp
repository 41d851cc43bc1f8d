#include "media/ImageVisibility.h"

#include <algorithm>
#include <cstdint>

namespace Plotvane {
namespace {

/// Image formats compress pixels in blocks of up to this width and height.
constexpr int BlockSize = 16;

/// A range of pixel columns or rows.
struct PixelRange {
  int start, length;
};

/// Converts a relative range (from 0 to 1) of an image's width or height to pixels, and extends it to whole
/// blocks. `sidePixels`: the width or height of the image.
PixelRange ExtendToBlocks(float relativeStart, float relativeLength, int sidePixels) {
  const auto sideLength = static_cast<float>(sidePixels);
  const int firstPixel = static_cast<int>(std::clamp(relativeStart * sideLength, 0.0F, sideLength - 1));
  const int endPixel = static_cast<int>(
      std::ceil(std::clamp((relativeStart + relativeLength) * sideLength, 0.0F, sideLength)));
  const int blockStart = firstPixel / BlockSize * BlockSize;
  const int blockEnd = (endPixel + BlockSize - 1) / BlockSize * BlockSize;
  const int end = std::min(std::max(blockEnd, blockStart + BlockSize), sidePixels);
  return {blockStart, end - blockStart};
}

}  // namespace

ImageVisibility ImageVisibility::CombinedWith(const ImageVisibility& other) const {
  const Vec2 largerSize{std::max(sizeOnScreen.x, other.sizeOnScreen.x),
                        std::max(sizeOnScreen.y, other.sizeOnScreen.y)};
  if (area.IsEmpty()) return {largerSize, other.area};
  if (other.area.IsEmpty()) return {largerSize, area};
  return {largerSize, area.Unite(other.area)};
}

/// Returns the scale at which an image must be loaded to look sharp at this size on screen, in sixteenths of
/// the full size.
int ComputeScaleInSixteenths(int width, int height, Vec2 sizeOnScreen) {
  constexpr float FullScale = 16;
  // A quarter of the full size. A smaller image would save little memory, and would have to be loaded again
  // if it grows on screen.
  constexpr float MinScale = 4;
  // Without this tolerance, a rounding error could select the next larger scale.
  constexpr float RoundingError = 0.01F;

  const float scale =
      std::max(sizeOnScreen.x / static_cast<float>(width), sizeOnScreen.y / static_cast<float>(height));
  const bool isShownSmaller = scale < 1;
  if (!isShownSmaller) return static_cast<int>(FullScale);
  return static_cast<int>(std::clamp(std::ceil(FullScale * scale - RoundingError), MinScale, FullScale));
}

Rect PixelArea::ToRelative(int imageWidth, int imageHeight) const {
  const auto fullWidth = static_cast<float>(imageWidth), fullHeight = static_cast<float>(imageHeight);
  const int bottom = imageHeight - top - height;
  return {static_cast<float>(left) / fullWidth, static_cast<float>(bottom) / fullHeight,
          static_cast<float>(width) / fullWidth, static_cast<float>(height) / fullHeight};
}

/// Returns the area of an image that must be loaded if only `visibleArea` is visible: the visible area,
/// extended to whole blocks of 16 x 16 pixels. Returns the whole image if cropping would save less than a
/// megabyte.
PixelArea ComputeCrop(const Rect& visibleArea, int imageWidth, int imageHeight) {
  const PixelArea wholeImage{0, 0, imageWidth, imageHeight};
  // If a story moves an image to extreme coordinates, the visible area can be infinite or not a number.
  const bool isFinite = std::isfinite(visibleArea.x + visibleArea.width + visibleArea.y + visibleArea.height);
  if (!isFinite) return wholeImage;

  const PixelRange columns = ExtendToBlocks(visibleArea.x, visibleArea.width, imageWidth);
  // Relative coordinates begin at the lower edge of the image, rows of pixels at the upper edge.
  const PixelRange rows = ExtendToBlocks(1 - visibleArea.Top(), visibleArea.height, imageHeight);
  // Crop the image only if this saves at least one megabyte (at 4 bytes per pixel).
  constexpr std::int64_t MinSavedPixels = 1 << 18;
  const std::int64_t savedPixels =
      std::int64_t{imageWidth} * imageHeight - std::int64_t{columns.length} * rows.length;
  if (savedPixels < MinSavedPixels) return wholeImage;
  return {columns.start, rows.start, columns.length, rows.length};
}

}  // namespace Plotvane
