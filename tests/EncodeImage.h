#pragma once

#include <string_view>

#include <turbojpeg.h>
#include <webp/encode.h>

#include "platform/graphics/Image.h"

namespace Plotvane::Testing {

/// Encodes an image in the format of the name's extension: JPEG, WebP or otherwise PNG.
inline Bytes EncodeImage(std::string_view name, const Image& image) {
  const int row = 4 * image.width;
  if (name.ends_with(".webp")) {
    // The format begins with the upper row.
    const std::uint8_t* top = &image.pixels[static_cast<std::size_t>(row) * (image.height - 1)];
    std::uint8_t* file = nullptr;
    const std::size_t size = WebPEncodeLosslessRGBA(top, image.width, image.height, -row, &file);
    const Bytes bytes(file, file + size);
    WebPFree(file);
    return bytes;
  }
  if (name.ends_with(".jpg")) {
    constexpr int quality = 95;
    unsigned char* file = nullptr;
    unsigned long size = 0;
    const tjhandle encoder = tjInitCompress();
    tjCompress2(encoder, image.pixels.data(), image.width, row, image.height, TJPF_RGBA, &file, &size,
                TJSAMP_444, quality, TJFLAG_BOTTOMUP);
    const Bytes bytes(file, file + size);
    tjFree(file);
    tjDestroy(encoder);
    return bytes;
  }
  return EncodePng(image);
}

}  // namespace Plotvane::Testing
