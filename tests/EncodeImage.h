#pragma once

#include <string_view>

#include <turbojpeg.h>
#include <webp/encode.h>

#include "platform/graphics/Image.h"

namespace Plotvane::Testing {

/// Encodes an image in the format of the name's extension: JPEG, WebP or otherwise PNG.
inline Bytes EncodeImage(std::string_view name, const Image& image) {
  const int rowSize = 4 * image.width;
  if (name.ends_with(".webp")) {
    // `Image` stores the lowest row first, WebP the top row: pass the last row and a negative stride.
    const std::uint8_t* topRow = &image.pixels[static_cast<std::size_t>(rowSize) * (image.height - 1)];
    std::uint8_t* file = nullptr;
    const std::size_t size = WebPEncodeLosslessRGBA(topRow, image.width, image.height, -rowSize, &file);
    const Bytes bytes(file, file + size);
    WebPFree(file);
    return bytes;
  }
  if (name.ends_with(".jpg")) {
    constexpr int quality = 95;
    unsigned char* file = nullptr;
    unsigned long size = 0;
    const tjhandle encoder = tjInitCompress();
    tjCompress2(encoder, image.pixels.data(), image.width, rowSize, image.height, TJPF_RGBA, &file, &size,
                TJSAMP_444, quality, TJFLAG_BOTTOMUP);
    const Bytes bytes(file, file + size);
    tjFree(file);
    tjDestroy(encoder);
    return bytes;
  }
  return EncodePng(image);
}

}  // namespace Plotvane::Testing
