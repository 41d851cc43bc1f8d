#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <optional>

#include "base/Codecs.h"
#include "media/ImageVisibility.h"
#include "platform/graphics/Image.h"

// One reader per picture format: a test on the first bytes, and a decoder that gives none for whatever is
// damaged. They have no state, so any thread may call them.
namespace Plotvane {

namespace PngReader {
bool IsPng(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace PngReader

namespace JpegReader {
bool IsJpeg(ByteView file);
/// With fewer pixels where it is shown in fewer.
std::optional<Image> Decode(ByteView file, const ImageVisibility& view = {});
}  // namespace JpegReader

namespace WebpReader {
bool IsWebp(ByteView file);
/// Pictures that do not move; with fewer pixels where they are shown in fewer, and only the part that is
/// seen.
std::optional<Image> Decode(ByteView file, const ImageVisibility& view = {});
}  // namespace WebpReader

/// Known, so that no other reader takes such a file, but not decoded.
namespace HeicReader {
bool IsHeic(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace HeicReader

/// KTX 1. Rows are used in the order in which they are stored.
namespace KtxReader {
bool IsKtx(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace KtxReader

/// DXT1, DXT5 and plain pixels. Rows are used in the order in which they are stored.
namespace DdsReader {
bool IsDds(ByteView file);
/// Leaves out the `skipLevels` largest levels, but never the last.
std::optional<Image> Decode(ByteView file, int skipLevels = -1);
}  // namespace DdsReader

/// Palettes and plain pixels of 16, 24 and 32 bits.
namespace BmpReader {
bool IsBmp(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace BmpReader

/// 24 and 32 bits, plain or run-length encoded. The format has no mark of its own: ask this reader last.
namespace TgaReader {
bool IsTga(ByteView file);
std::optional<Image> Decode(ByteView file);
}  // namespace TgaReader

namespace Images {

/// Little-endian number of 1 to 4 bytes; the caller has checked that they are there.
inline std::uint32_t Number(ByteView file, std::size_t at, int bytes = 4) {
  std::uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value |= std::uint32_t{file[at + static_cast<std::size_t>(i)]} << (8 * i);
  return value;
}

/// Whether images of this size are accepted. Without a limit, a damaged or malicious header could exhaust the
/// memory.
inline bool IsValidSize(std::int64_t width, std::int64_t height) {
  constexpr std::int64_t side = 16384, pixels = 64 << 20;
  return width > 0 && height > 0 && width <= side && height <= side && width * height <= pixels;
}

/// Number of mip levels from the full size down to a single pixel.
inline std::uint32_t MaxMipLevels(std::uint32_t width, std::uint32_t height) {
  return static_cast<std::uint32_t>(std::bit_width(std::max(width, height)));
}

/// An empty picture to be filled.
Image Make(PixelFormat format, int width, int height, int levels = 1);

/// Crops a decoded image to its visible area if that saves much memory and the pixel format allows it.
Image Crop(Image image, const Rect& seen);

}  // namespace Images

}  // namespace Plotvane
