#include "media/PictureReaders.h"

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

}  // namespace Plotvane::Pictures
