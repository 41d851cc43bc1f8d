#include "media/PictureReaders.h"

#include <algorithm>

namespace Plotvane::Pictures {

Image Make(PixelFormat format, int width, int height, int levels) {
  Image image;
  image.format = format;
  image.width = width;
  image.height = height;
  image.levels = levels;
  image.pixels.resize(ImageBytes(format, width, height, levels));
  return image;
}

Image CutOut(Image image, const Rect& seen) {
  if (image.format != PixelFormat::RGBA8 || image.levels > 1 || image.part != Rect{0, 0, 1, 1}) return image;
  const PixelPart part = PixelsOf(seen, image.width, image.height);
  if (part.width == image.width && part.height == image.height) return image;
  Image cut = Make(image.format, part.width, part.height);
  cut.fullWidth = image.fullWidth > 0 ? image.fullWidth : image.width;
  cut.fullHeight = image.fullHeight > 0 ? image.fullHeight : image.height;
  const int bottom = image.height - part.top - part.height;
  for (int y = 0; y < part.height; ++y) {
    const auto* row = &image.pixels[4 * (static_cast<std::size_t>(bottom + y) * image.width + part.left)];
    std::copy_n(row, 4 * part.width, &cut.pixels[4 * static_cast<std::size_t>(y) * part.width]);
  }
  cut.part = part.In(image.width, image.height);
  return cut;
}

}  // namespace Plotvane::Pictures
