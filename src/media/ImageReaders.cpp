#include "media/ImageReaders.h"

#include <algorithm>
#include <utility>

namespace Plotvane::Images {

Image CreateImage(PixelFormat format, int width, int height) {
  Image image;
  image.format = format;
  image.width = width;
  image.height = height;
  image.pixels.resize(MipLevelBytes(format, width, height));
  return image;
}

void SwapRedAndBlue(Bytes& pixels, std::size_t pixelBytes) {
  for (std::size_t red = 0; red < pixels.size(); red += pixelBytes) std::swap(pixels[red], pixels[red + 2]);
}

namespace {

/// Copies an area of an RGBA8 image.
Image CopyArea(const Image& image, const PixelArea& area) {
  Image copy = CreateImage(image.format, area.width, area.height);
  // The image begins with the bottom row, but `area.top` counts from the upper edge.
  const int bottom = image.height - area.top - area.height;
  for (int y = 0; y < area.height; ++y) {
    const std::size_t firstPixel = static_cast<std::size_t>(bottom + y) * image.width + area.left;
    const std::size_t firstCopiedPixel = static_cast<std::size_t>(y) * area.width;
    std::copy_n(&image.pixels[4 * firstPixel], 4 * area.width, &copy.pixels[4 * firstCopiedPixel]);
  }
  return copy;
}

}  // namespace

/// Crops a decoded image to its visible area. The image may have been scaled down while it was decoded, so
/// the crop is computed for the original size and then scaled by the same factor. For example, if an image
/// was scaled by 1/2 and its original columns 320 to 640 are visible, the result contains the scaled columns
/// 160 to 320.
Image Crop(Image image, const Rect& visibleArea) {
  const bool isCropped = image.cropArea != Rect{0, 0, 1, 1};
  if (image.format != PixelFormat::RGBA8 || image.mipLevels > 1 || isCropped) return image;

  const int fullWidth = image.fullWidth > 0 ? image.fullWidth : image.width;
  const int fullHeight = image.fullHeight > 0 ? image.fullHeight : image.height;
  const PixelArea crop = ComputeCrop(visibleArea, fullWidth, fullHeight);
  if (crop.width == fullWidth && crop.height == fullHeight) return image;

  // Determine the decoded image's scale from its longer side, which has the smaller rounding error.
  const int longerSide = std::max(fullWidth, fullHeight);
  const int scaleInSixteenths = (16 * std::max(image.width, image.height) + longerSide / 2) / longerSide;
  // Crops begin at multiples of 16 pixels. After scaling by sixteenths, they still begin at a whole pixel.
  const int left = crop.left * scaleInSixteenths / 16, top = crop.top * scaleInSixteenths / 16;
  const int width = std::min(ScaleSideLength(crop.width, scaleInSixteenths), image.width - left);
  const int height = std::min(ScaleSideLength(crop.height, scaleInSixteenths), image.height - top);
  Image cropped = CopyArea(image, {left, top, width, height});
  cropped.fullWidth = fullWidth;
  cropped.fullHeight = fullHeight;
  cropped.cropArea = crop.ToRelative(fullWidth, fullHeight);
  cropped.generateMipmaps = image.generateMipmaps;
  return cropped;
}

}  // namespace Plotvane::Images
