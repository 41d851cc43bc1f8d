#include <algorithm>
#include <array>
#include <utility>

#include "media/ImageReaders.h"

namespace Plotvane::KtxReader {
namespace {

constexpr std::array<std::uint8_t, 12> Identifier{0xAB, 'K',  'T',  'X',  ' ',  '1',
                                                  '1',  0xBB, '\r', '\n', 0x1A, '\n'};
constexpr std::size_t HeaderSize = 64;

// By the numbers that OpenGL has for its internal formats.
constexpr std::pair<std::uint32_t, PixelFormat> Formats[] = {
    {0x1907, PixelFormat::RGB8},       {0x1908, PixelFormat::RGBA8},      {0x8D62, PixelFormat::RGB565},
    {0x8056, PixelFormat::RGBA4444},   {0x83F1, PixelFormat::BC1},        {0x83F3, PixelFormat::BC3},
    {0x8D64, PixelFormat::ETC1},       {0x9274, PixelFormat::ETC2RGB},    {0x9276, PixelFormat::ETC2RGBA1},
    {0x9278, PixelFormat::ETC2RGBA8},  {0x8C00, PixelFormat::PVRTC4RGB},  {0x8C01, PixelFormat::PVRTC2RGB},
    {0x8C02, PixelFormat::PVRTC4RGBA}, {0x8C03, PixelFormat::PVRTC2RGBA},
};

bool HasRows(PixelFormat format) {
  return format == PixelFormat::RGB8 || format == PixelFormat::RGBA8 || format == PixelFormat::RGB565 ||
         format == PixelFormat::RGBA4444;
}

}  // namespace

bool IsKtx(ByteView file) {
  return file.size() >= Identifier.size() && std::equal(Identifier.begin(), Identifier.end(), file.begin());
}

std::optional<Image> Decode(ByteView file) {
  if (!IsKtx(file) || file.size() < HeaderSize || Images::Number(file, 12) != 0x04030201) return std::nullopt;
  const auto format =
      std::ranges::find(Formats, Images::Number(file, 28), &std::pair<std::uint32_t, PixelFormat>::first);
  const auto width = Images::Number(file, 36), height = Images::Number(file, 40);
  // 0 asks for levels to be made from the one that is there.
  const auto levels = std::max(1u, Images::Number(file, 56)), extra = Images::Number(file, 60);
  if (format == std::end(Formats) || !Images::IsValidSize(width, height) ||
      levels > Images::MaxMipLevels(width, height) || extra > file.size() - HeaderSize) {
    return std::nullopt;
  }

  Image image;
  image.format = format->second;
  image.width = static_cast<int>(width);
  image.height = static_cast<int>(height);
  image.mipLevels = static_cast<int>(levels);
  ByteView rest = file.subspan(HeaderSize + extra);
  for (std::uint32_t level = 0; level < levels; ++level) {
    const int levelWidth = std::max(1, image.width >> level),
              levelHeight = std::max(1, image.height >> level);
    const std::size_t size = MipLevelBytes(image.format, levelWidth, levelHeight);
    // Rows of plain pixels are filled up to whole words.
    const std::size_t rows = HasRows(image.format) ? static_cast<std::size_t>(levelHeight) : 1;
    const std::size_t row = size / rows, stored = HasRows(image.format) ? (row + 3) / 4 * 4 : row;
    if (rest.size() < 4 || Images::Number(rest, 0) != rows * stored || rest.size() - 4 < rows * stored) {
      return std::nullopt;
    }
    rest = rest.subspan(4);
    for (std::size_t i = 0; i < rows; ++i) {
      image.pixels.insert(image.pixels.end(), rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(row));
      rest = rest.subspan(stored);
    }
  }
  return image;
}

}  // namespace Plotvane::KtxReader
