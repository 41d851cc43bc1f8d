#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <optional>

#include "base/Codecs.h"
#include "media/ImageVisibility.h"
#include "platform/graphics/Image.h"

// One reader for each image format. `Is...` recognizes a file by its first bytes. `Decode` returns no value
// if the file is corrupt or uses an unsupported variant of the format. All functions are thread-safe.
namespace Plotvane {

namespace PngReader {
bool IsPng(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace PngReader

namespace JpegReader {
bool IsJpeg(ByteView file);
/// Decodes the image at a lower resolution if it appears smaller on screen.
std::optional<Image> Decode(ByteView file, const ImageVisibility& predictedVisibility = {});
}  // namespace JpegReader

namespace WebpReader {
bool IsWebp(ByteView file);
/// Like `JpegReader::Decode`, but also crops the image to its visible area. Animations aren't supported.
std::optional<Image> Decode(ByteView file, const ImageVisibility& predictedVisibility = {});
}  // namespace WebpReader

/// Only detects HEIC files, so that no other reader tries to decode them. Decoding isn't supported.
namespace HeicReader {
bool IsHeic(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace HeicReader

/// Supports version 1 of the format. The first row of the file becomes the bottom row of the image.
namespace KtxReader {
bool IsKtx(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace KtxReader

/// Supports DXT1, DXT5 and uncompressed pixels. The first row of the file becomes the bottom row of the
/// image.
namespace DdsReader {
bool IsDds(ByteView file);
/// Skips the `skippedMipLevels` largest mip levels, but always keeps the smallest one.
std::optional<Image> Decode(ByteView file, int skippedMipLevels = 0);
}  // namespace DdsReader

/// Supports uncompressed files with a palette or with 16, 24 or 32 bits per pixel.
namespace BmpReader {
bool IsBmp(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace BmpReader

/// Supports 24 and 32 bits per pixel, uncompressed or run-length encoded. TGA files have no signature, so
/// `IsTga` may also accept other files: check for all other formats first.
namespace TgaReader {
bool IsTga(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace TgaReader

/// Helper functions for all readers.
namespace Images {

/// Reads a little-endian number of 1 to 4 bytes. The file must be long enough.
inline std::uint32_t ReadNumber(ByteView file, std::size_t offset, int bytes = 4) {
  std::uint32_t value = 0;
  for (int i = 0; i < bytes; ++i)
    value |= std::uint32_t{file[offset + static_cast<std::size_t>(i)]} << (8 * i);
  return value;
}

/// Whether images of this size are accepted. Without a limit, a corrupt or malicious header could exhaust
/// memory.
inline bool IsValidSize(std::int64_t width, std::int64_t height) {
  constexpr std::int64_t MaxSide = 16384, MaxPixels = 64 << 20;
  return width > 0 && height > 0 && width <= MaxSide && height <= MaxSide && width * height <= MaxPixels;
}

/// Number of mip levels from the full size down to a single pixel.
inline std::uint32_t MaxMipLevels(std::uint32_t width, std::uint32_t height) {
  return static_cast<std::uint32_t>(std::bit_width(std::max(width, height)));
}

/// Creates an image whose pixels are all 0.
Image CreateImage(PixelFormat format, int width, int height);

/// Swaps red and blue in pixels of 3 or 4 bytes.
void SwapRedAndBlue(Bytes& pixels, std::size_t pixelBytes);

/// Crops a decoded image to its visible area if that saves enough memory and the pixel format allows it.
Image Crop(Image image, const Rect& visibleArea);

}  // namespace Images

}  // namespace Plotvane
