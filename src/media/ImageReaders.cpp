#include "media/ImageReaders.h"

#include <algorithm>

namespace Plotvane::Images {

Image Make(PixelFormat format, int width, int height, int levels) {
  Image image;
  image.format = format;
  image.width = width;
  image.height = height;
  image.mipLevels = levels;
  image.pixels.resize(ImageBytes(format, width, height, levels));
  return image;
}

Image Crop(Image image, const Rect& seen) {
  if (image.format != PixelFormat::RGBA8 || image.mipLevels > 1 || image.cropArea != Rect{0, 0, 1, 1})
    return image;
  // The same part however small the picture was decoded, so that one with more pixels can take its place.
  const int width = image.fullWidth > 0 ? image.fullWidth : image.width;
  const int height = image.fullHeight > 0 ? image.fullHeight : image.height;
  const PixelPart part = PixelsOf(seen, width, height);
  if (part.width == width && part.height == height) return image;
  // Whole blocks stay whole pixels.
  const int longest = std::max(width, height);
  const int sixteenths = (16 * std::max(image.width, image.height) + longest / 2) / longest;
  const int left = part.left * sixteenths / 16, top = part.top * sixteenths / 16;
  Image cut = Make(image.format, std::min(PartOfSide(part.width, sixteenths), image.width - left),
                   std::min(PartOfSide(part.height, sixteenths), image.height - top));
  cut.fullWidth = width;
  cut.fullHeight = height;
  cut.cropArea = part.In(width, height);
  cut.generateMipmaps = image.generateMipmaps;
  const int bottom = image.height - top - cut.height;
  for (int y = 0; y < cut.height; ++y) {
    const auto* row = &image.pixels[4 * (static_cast<std::size_t>(bottom + y) * image.width + left)];
    std::copy_n(row, 4 * cut.width, &cut.pixels[4 * static_cast<std::size_t>(y) * cut.width]);
  }
  return cut;
}

}  // namespace Plotvane::Images
