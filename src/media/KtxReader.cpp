#include <algorithm>
#include <array>
#include <utility>

#include "media/ImageReaders.h"

namespace Plotvane::KtxReader {
namespace {

constexpr std::array<std::uint8_t, 12> Signature{0xAB, 'K',  'T',  'X',  ' ',  '1',
                                                 '1',  0xBB, '\r', '\n', 0x1A, '\n'};
constexpr std::size_t HeaderSize = 64;
/// Value of the header's byte order field in little-endian files.
constexpr std::uint32_t LittleEndian = 0x04030201;

/// OpenGL's constants for internal formats, and the matching pixel formats.
constexpr std::pair<std::uint32_t, PixelFormat> Formats[] = {
    {0x1907, PixelFormat::RGB8},       {0x1908, PixelFormat::RGBA8},      {0x8D62, PixelFormat::RGB565},
    {0x8056, PixelFormat::RGBA4444},   {0x83F1, PixelFormat::BC1},        {0x83F3, PixelFormat::BC3},
    {0x8D64, PixelFormat::ETC1},       {0x9274, PixelFormat::ETC2RGB},    {0x9276, PixelFormat::ETC2RGBA1},
    {0x9278, PixelFormat::ETC2RGBA8},  {0x8C00, PixelFormat::PVRTC4RGB},  {0x8C01, PixelFormat::PVRTC2RGB},
    {0x8C02, PixelFormat::PVRTC4RGBA}, {0x8C03, PixelFormat::PVRTC2RGBA},
};

std::optional<PixelFormat> FindFormat(std::uint32_t glInternalFormat) {
  for (const auto& [glFormat, format] : Formats)
    if (glFormat == glInternalFormat) return format;
  return std::nullopt;
}

bool IsCompressed(PixelFormat format) {
  return format != PixelFormat::RGB8 && format != PixelFormat::RGBA8 && format != PixelFormat::RGB565 &&
         format != PixelFormat::RGBA4444;
}

/// Reads the next mip level. Appends its pixels to `pixels` and removes it from the start of `file`. Returns
/// false if it is corrupt.
bool ReadMipLevel(ByteView& file, PixelFormat format, int width, int height, Bytes& pixels) {
  const std::size_t levelBytes = MipLevelBytes(format, width, height);
  // Uncompressed rows are padded to multiples of 4 bytes. Compressed levels are copied as a whole.
  const std::size_t rows = IsCompressed(format) ? 1 : static_cast<std::size_t>(height);
  const std::size_t rowBytes = levelBytes / rows;
  const std::size_t storedRowBytes = IsCompressed(format) ? rowBytes : (rowBytes + 3) / 4 * 4;
  const std::size_t storedBytes = rows * storedRowBytes;

  constexpr std::size_t SizeFieldBytes = 4;
  if (file.size() < SizeFieldBytes || Images::ReadNumber(file, 0) != storedBytes) return false;
  file = file.subspan(SizeFieldBytes);
  if (file.size() < storedBytes) return false;
  for (std::size_t i = 0; i < rows; ++i) {
    const ByteView row = file.first(rowBytes);
    pixels.insert(pixels.end(), row.begin(), row.end());
    file = file.subspan(storedRowBytes);
  }
  return true;
}

}  // namespace

bool IsKtx(ByteView file) {
  return file.size() >= Signature.size() && std::equal(Signature.begin(), Signature.end(), file.begin());
}

/// Decodes a KTX file, which can also contain smaller versions of its image: the mip levels. Returns no value
/// if the file is corrupt or uses an unsupported variant of the format.
std::optional<Image> Decode(ByteView file) {
  if (!IsKtx(file) || file.size() < HeaderSize) return std::nullopt;
  const auto headerField = [&](std::size_t offset) { return Images::ReadNumber(file, offset); };
  const std::uint32_t byteOrder = headerField(12);
  const auto format = FindFormat(headerField(28));
  const std::uint32_t width = headerField(36), height = headerField(40);
  // If the field is 0, the file contains a single level, from which the application can generate the others.
  const std::uint32_t mipLevels = std::max(1u, headerField(56));
  const std::uint32_t metadataBytes = headerField(60);
  if (byteOrder != LittleEndian || !format || !Images::IsValidSize(width, height) ||
      mipLevels > Images::MaxMipLevels(width, height) || metadataBytes > file.size() - HeaderSize) {
    return std::nullopt;
  }

  Image image;
  image.format = *format;
  image.width = static_cast<int>(width);
  image.height = static_cast<int>(height);
  image.mipLevels = static_cast<int>(mipLevels);
  ByteView levels = file.subspan(HeaderSize + metadataBytes);
  for (int level = 0; level < image.mipLevels; ++level) {
    const int levelWidth = std::max(1, image.width >> level),
              levelHeight = std::max(1, image.height >> level);
    if (!ReadMipLevel(levels, image.format, levelWidth, levelHeight, image.pixels)) return std::nullopt;
  }
  return image;
}

}  // namespace Plotvane::KtxReader
