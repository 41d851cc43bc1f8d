#include <algorithm>
#include <cstring>
#include <string_view>

#include "media/ImageReaders.h"

namespace Plotvane::DdsReader {
namespace {

constexpr std::size_t HeaderSize = 128;
constexpr std::uint32_t HasLevels = 0x20000;  // in the flags of the file
constexpr std::uint32_t AlphaPixels = 1, AlphaOnly = 2, FourCc = 4, Rgb = 0x40,
                        Luminance = 0x20000;  // of its pixels

struct Layout {
  PixelFormat format;
  int bits = 0;  // per stored pixel; 0 for blocks
  bool isBgr = false;
  bool isOpaque = false;
};

std::optional<Layout> FindLayout(ByteView file) {
  const std::uint32_t flags = Images::Number(file, 80), bits = Images::Number(file, 88);
  const std::uint32_t red = Images::Number(file, 92), green = Images::Number(file, 96);
  const std::uint32_t blue = Images::Number(file, 100), alpha = Images::Number(file, 104);
  const auto masks = [&](std::uint32_t r, std::uint32_t g, std::uint32_t b) {
    return red == r && green == g && blue == b;
  };
  if (flags & FourCc) {
    const std::string_view name = AsText(file.subspan(84, 4));
    if (name == "DXT1") return Layout{PixelFormat::BC1};
    if (name == "DXT5") return Layout{PixelFormat::BC3};
    return std::nullopt;
  }
  if (flags & Rgb) {
    const bool isBgr = masks(0xFF0000, 0xFF00, 0xFF), isRgb = masks(0xFF, 0xFF00, 0xFF0000);
    if ((isBgr || isRgb) && bits == 24) return Layout{PixelFormat::RGB8, 24, isBgr};
    if ((isBgr || isRgb) && bits == 32) return Layout{PixelFormat::RGBA8, 32, isBgr, !(flags & AlphaPixels)};
    if (bits != 16) return std::nullopt;
    if (masks(0xF800, 0x7E0, 0x1F)) return Layout{PixelFormat::RGB565, 16};
    if (!(flags & AlphaPixels)) return std::nullopt;
    if (masks(0xF00, 0xF0, 0xF) && alpha == 0xF000) return Layout{PixelFormat::ARGB4444, 16};
    if (masks(0xF000, 0xF00, 0xF0) && alpha == 0xF) return Layout{PixelFormat::RGBA4444, 16};
    return std::nullopt;
  }
  const bool isAlpha = flags & AlphaOnly, isLuminance = flags & Luminance;
  if (isAlpha != isLuminance && bits == 8) return Layout{PixelFormat::Alpha8, 8};
  return std::nullopt;
}

}  // namespace

bool IsDds(ByteView file) {
  return file.size() >= 4 && std::memcmp(file.data(), "DDS ", 4) == 0;
}

std::optional<Image> Decode(ByteView file, int skipLevels) {
  if (!IsDds(file) || file.size() < HeaderSize || Images::Number(file, 4) != 124) return std::nullopt;
  const auto layout = FindLayout(file);
  const auto height = Images::Number(file, 12), width = Images::Number(file, 16);
  const std::uint32_t levels =
      Images::Number(file, 8) & HasLevels ? std::max(1u, Images::Number(file, 28)) : 1;
  if (!layout || !Images::IsValidSize(width, height) || levels > Images::MaxMipLevels(width, height))
    return std::nullopt;

  const int skipped = std::clamp(skipLevels, 0, static_cast<int>(levels) - 1);
  const std::size_t start =
      HeaderSize + ImageBytes(layout->format, static_cast<int>(width), static_cast<int>(height), skipped);
  Image image;
  image.format = layout->format;
  image.width = std::max(1, static_cast<int>(width) >> skipped);
  image.height = std::max(1, static_cast<int>(height) >> skipped);
  image.mipLevels = static_cast<int>(levels) - skipped;
  const std::size_t size = ImageBytes(image.format, image.width, image.height, image.mipLevels);
  if (file.size() < start || file.size() - start < size) return std::nullopt;
  const ByteView data = file.subspan(start, size);
  image.pixels.assign(data.begin(), data.end());

  const auto step = static_cast<std::size_t>(layout->bits / 8);
  if (layout->isBgr) {
    for (std::size_t i = 0; i < size; i += step) std::swap(image.pixels[i], image.pixels[i + 2]);
  }
  if (layout->isOpaque) {
    for (std::size_t i = 3; i < size; i += 4) image.pixels[i] = 0xFF;
  }
  return image;
}

}  // namespace Plotvane::DdsReader
