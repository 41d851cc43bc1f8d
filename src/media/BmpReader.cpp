#include <algorithm>
#include <array>
#include <bit>

#include "media/ImageReaders.h"

namespace Plotvane::BmpReader {
namespace {

constexpr std::size_t FileHeaderSize = 14;
constexpr std::uint32_t Plain = 0, BitMasks = 3;

using Color = std::array<std::uint8_t, 4>;

/// One channel of a pixel, stretched to 8 bits. A channel without bits is `missing`.
std::uint8_t Channel(std::uint32_t pixel, std::uint32_t mask, std::uint8_t missing) {
  if (mask == 0) return missing;
  const int shift = std::countr_zero(mask);
  const std::uint64_t most = mask >> shift;
  return static_cast<std::uint8_t>(((pixel & mask) >> shift) * std::uint64_t{255} / most);
}

struct Header {
  std::size_t size = 0, palette = 0, pixels = 0;
  std::int64_t width = 0, height = 0;
  std::uint32_t bits = 0, compression = Plain, colors = 0;
  std::array<std::uint32_t, 4> masks{};

  bool Read(ByteView file) {
    if (file.size() < FileHeaderSize + 12) return false;
    pixels = Images::Number(file, 10);
    size = Images::Number(file, 14);
    palette = FileHeaderSize + size;
    if (size == 12) {  // the first kind of header: narrow numbers, no alpha
      width = Images::Number(file, 18, 2);
      height = Images::Number(file, 20, 2);
      bits = Images::Number(file, 24, 2);
      return true;
    }
    if (size < 40 || size > 256 || file.size() < palette) return false;
    width = static_cast<std::int32_t>(Images::Number(file, 18));
    height = static_cast<std::int32_t>(Images::Number(file, 22));
    bits = Images::Number(file, 28, 2);
    compression = Images::Number(file, 30);
    colors = Images::Number(file, 46);
    if (compression == BitMasks) {
      // They follow the shortest header and are part of the others.
      if (size == 40) palette += 12;
      if (file.size() < FileHeaderSize + 52) return false;
      for (std::size_t i = 0; i < 3; ++i) masks[i] = Images::Number(file, 54 + 4 * i);
    }
    return compression == Plain || (compression == BitMasks && (bits == 16 || bits == 32));
  }
};

}  // namespace

bool IsBmp(ByteView file) {
  return file.size() >= 2 && file[0] == 'B' && file[1] == 'M';
}

std::optional<Image> Decode(ByteView file) {
  Header header;
  if (!IsBmp(file) || !header.Read(file)) return std::nullopt;
  const bool topRowFirst = header.height < 0;
  const std::int64_t width = header.width, height = topRowFirst ? -header.height : header.height;
  const std::uint32_t bits = header.bits;
  if (!Images::IsValidSize(width, height) ||
      (bits != 1 && bits != 4 && bits != 8 && bits != 16 && bits != 24 && bits != 32)) {
    return std::nullopt;
  }
  const std::size_t stored = (static_cast<std::size_t>(width) * bits + 31) / 32 * 4;
  if (header.pixels > file.size() ||
      (file.size() - header.pixels) / stored < static_cast<std::size_t>(height)) {
    return std::nullopt;
  }

  // Alpha lies in the bits that the colours leave free.
  if (header.compression == Plain) {
    header.masks = bits == 16 ? std::array<std::uint32_t, 4>{0x7C00, 0x3E0, 0x1F}
                              : std::array<std::uint32_t, 4>{0xFF0000, 0xFF00, 0xFF};
  }
  const std::uint32_t all = bits == 32 ? 0xFFFFFFFF : bits == 16 ? 0xFFFF : 0xFFFFFF;
  header.masks[3] = all & ~(header.masks[0] | header.masks[1] | header.masks[2]);

  std::vector<Color> palette;
  if (bits <= 8) {
    const std::size_t entry = header.size == 12 ? 3 : 4;
    const std::size_t count =
        header.colors == 0 ? std::size_t{1} << bits : std::min(header.colors, 1u << bits);
    if (header.palette + count * entry > file.size()) return std::nullopt;
    // An index beyond the palette is transparent black.
    palette.resize(std::size_t{1} << bits);
    for (std::size_t i = 0; i < count; ++i) {
      const std::uint8_t* color = &file[header.palette + i * entry];
      palette[i] = {color[2], color[1], color[0], entry == 4 ? color[3] : std::uint8_t{0}};
    }
  }

  Image image = Images::Make(PixelFormat::RGBA8, static_cast<int>(width), static_cast<int>(height));
  image.generateMipmaps = true;
  bool hasAlpha = false;
  std::uint8_t* out = image.pixels.data();
  for (std::int64_t y = 0; y < height; ++y) {
    const ByteView row = file.subspan(
        header.pixels + static_cast<std::size_t>(topRowFirst ? height - 1 - y : y) * stored, stored);
    for (std::size_t x = 0; x < static_cast<std::size_t>(width); ++x, out += 4) {
      Color color;
      if (bits <= 8) {
        const std::size_t bit = x * bits;
        color = palette[(row[bit / 8] >> (8 - bits - bit % 8)) & ((1u << bits) - 1)];
      } else {
        const std::uint32_t pixel = Images::Number(row, x * bits / 8, static_cast<int>(bits / 8));
        for (std::size_t i = 0; i < 4; ++i) color[i] = Channel(pixel, header.masks[i], 0);
      }
      std::ranges::copy(color, out);
      hasAlpha = hasAlpha || color[3] != 0;
    }
  }
  // Most files leave those bits empty and mean an opaque picture.
  if (!hasAlpha) {
    for (std::size_t i = 3; i < image.pixels.size(); i += 4) image.pixels[i] = 0xFF;
  }
  return image;
}

}  // namespace Plotvane::BmpReader
