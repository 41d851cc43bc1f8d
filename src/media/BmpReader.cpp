#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include "media/ImageReaders.h"

namespace Plotvane::BmpReader {
namespace {

constexpr std::size_t FileHeaderSize = 14;
/// Size of the oldest version of the image header. It has 16-bit fields and supports neither compression nor
/// alpha.
constexpr std::size_t CoreHeaderSize = 12;
/// Size of the most common version of the image header. Later versions append fields to it.
constexpr std::size_t InfoHeaderSize = 40;
constexpr std::size_t MaxHeaderSize = 256;

// Values of `Header::compression`.
constexpr std::uint32_t Uncompressed = 0;
/// Uncompressed, with a bit mask for each channel in the header.
constexpr std::uint32_t BitFields = 3;

/// The red, green, blue and alpha channels of a pixel.
using Color = std::array<std::uint8_t, 4>;

struct Header {
  std::size_t headerSize = 0;
  // Byte offsets in the file.
  std::size_t paletteOffset = 0, pixelsOffset = 0;
  std::int64_t width = 0;
  /// Negative if the file begins with the top row instead of the bottom row.
  std::int64_t height = 0;
  std::uint32_t bitsPerPixel = 0, compression = Uncompressed;
  /// Number of colors. 0 means the maximum for `bitsPerPixel`.
  std::uint32_t paletteSize = 0;
  /// The bit masks of red, green, blue and alpha. Only for pixels without a palette.
  std::array<std::uint32_t, 4> channelMasks{};

  bool HasPalette() const { return bitsPerPixel <= 8; }
  /// Rows are padded to multiples of 4 bytes.
  std::size_t RowBytes() const { return (static_cast<std::size_t>(width) * bitsPerPixel + 31) / 32 * 4; }
};

void ReadCoreHeader(ByteView file, Header& header) {
  header.width = Images::ReadNumber(file, 18, /*bytes=*/2);
  header.height = Images::ReadNumber(file, 20, /*bytes=*/2);
  header.bitsPerPixel = Images::ReadNumber(file, 24, /*bytes=*/2);
}

void ReadInfoHeader(ByteView file, Header& header) {
  header.width = static_cast<std::int32_t>(Images::ReadNumber(file, 18));
  header.height = static_cast<std::int32_t>(Images::ReadNumber(file, 22));
  header.bitsPerPixel = Images::ReadNumber(file, 28, /*bytes=*/2);
  header.compression = Images::ReadNumber(file, 30);
  header.paletteSize = Images::ReadNumber(file, 46);
}

/// Reads the bit masks of the red, green and blue channels. Returns false if the file has none.
bool ReadChannelMasks(ByteView file, Header& header) {
  constexpr std::size_t MasksOffset = FileHeaderSize + InfoHeaderSize, MaskSize = 4, MaskCount = 3;
  const bool hasMasks =
      header.compression == BitFields && (header.bitsPerPixel == 16 || header.bitsPerPixel == 32);
  if (!hasMasks || file.size() < MasksOffset + MaskCount * MaskSize) return false;
  for (std::size_t i = 0; i < MaskCount; ++i)
    header.channelMasks[i] = Images::ReadNumber(file, MasksOffset + i * MaskSize);
  return true;
}

/// Reads the file header and the image header, which has a different size in each version of the format.
/// Returns no value if the version or the compression isn't supported.
std::optional<Header> ReadHeader(ByteView file) {
  if (file.size() < FileHeaderSize + CoreHeaderSize) return std::nullopt;
  Header header;
  header.pixelsOffset = Images::ReadNumber(file, 10);
  header.headerSize = Images::ReadNumber(file, 14);
  header.paletteOffset = FileHeaderSize + header.headerSize;
  if (header.headerSize == CoreHeaderSize) {
    ReadCoreHeader(file, header);
    return header;
  }
  const bool isKnownVersion = header.headerSize >= InfoHeaderSize && header.headerSize <= MaxHeaderSize;
  if (!isKnownVersion || file.size() < header.paletteOffset) return std::nullopt;
  ReadInfoHeader(file, header);
  if (header.compression != Uncompressed && !ReadChannelMasks(file, header)) return std::nullopt;
  return header;
}

/// Whether the image has a supported format and size, and the file contains all of its pixels.
bool CanReadPixels(ByteView file, const Header& header) {
  constexpr std::uint32_t SupportedBits[] = {1, 4, 8, 16, 24, 32};
  const bool isSupported = std::ranges::find(SupportedBits, header.bitsPerPixel) != std::end(SupportedBits);
  const std::int64_t height = std::abs(header.height);
  if (!isSupported || !Images::IsValidSize(header.width, height)) return false;
  if (header.pixelsOffset > file.size()) return false;
  const std::size_t storedRows = (file.size() - header.pixelsOffset) / header.RowBytes();
  return storedRows >= static_cast<std::size_t>(height);
}

/// Determines which bits of a pixel contain red, green, blue and alpha. Uses the default bits for the colors
/// if the file doesn't specify them.
void CompleteChannelMasks(Header& header) {
  auto& [red, green, blue, alpha] = header.channelMasks;
  const bool has16Bits = header.bitsPerPixel == 16;
  if (header.compression == Uncompressed) {
    red = has16Bits ? 0x7C00 : 0xFF0000;
    green = has16Bits ? 0x3E0 : 0xFF00;
    blue = has16Bits ? 0x1F : 0xFF;
  }
  // Alpha is stored in the bits that the colors don't use.
  const std::uint32_t allBits = 0xFFFFFFFF >> (32 - header.bitsPerPixel);
  alpha = allBits & ~(red | green | blue);
}

/// Reads the palette, the list of colors to which the pixels refer. Pads it with transparent colors, so that
/// every pixel has a valid index. Returns no value if the file is too short.
std::optional<std::vector<Color>> ReadPalette(ByteView file, const Header& header) {
  const std::uint32_t indexCount = 1u << header.bitsPerPixel;
  const std::size_t colorCount =
      header.paletteSize == 0 ? indexCount : std::min(header.paletteSize, indexCount);
  const bool hasAlpha = header.headerSize != CoreHeaderSize;
  const std::size_t colorBytes = hasAlpha ? 4 : 3;
  if (header.paletteOffset + colorCount * colorBytes > file.size()) return std::nullopt;

  std::vector<Color> palette(indexCount);
  for (std::size_t i = 0; i < colorCount; ++i) {
    const std::uint8_t* bgra = &file[header.paletteOffset + i * colorBytes];
    palette[i] = {bgra[2], bgra[1], bgra[0], hasAlpha ? bgra[3] : std::uint8_t{0}};
  }
  return palette;
}

/// Reads the palette index of a pixel, which has 1 to 8 bits. A byte can hold several pixels, the leftmost
/// one in its highest bits.
std::size_t ReadPaletteIndex(ByteView row, std::size_t x, std::uint32_t bitsPerPixel) {
  const std::size_t firstBit = x * bitsPerPixel;
  const std::size_t shift = 8 - bitsPerPixel - firstBit % 8;
  return (row[firstBit / 8] >> shift) & ((1u << bitsPerPixel) - 1);
}

/// Extracts a channel of a pixel and scales it to 0..255. Returns 0 if there's no such channel.
std::uint8_t ExtractChannel(std::uint32_t pixel, std::uint32_t mask) {
  if (mask == 0) return 0;
  const int shift = std::countr_zero(mask);
  const std::uint64_t value = (pixel & mask) >> shift, maxValue = mask >> shift;
  return static_cast<std::uint8_t>(value * 255 / maxValue);
}

/// Reads a 16-, 24- or 32-bit pixel.
Color ReadColor(ByteView row, std::size_t x, const Header& header) {
  const std::size_t pixelBytes = header.bitsPerPixel / 8;
  const std::uint32_t pixel = Images::ReadNumber(row, x * pixelBytes, static_cast<int>(pixelBytes));
  Color color;
  for (std::size_t i = 0; i < color.size(); ++i) color[i] = ExtractChannel(pixel, header.channelMasks[i]);
  return color;
}

/// Reads all pixels into an RGBA8 image of the same size. The file must be long enough.
void ReadPixels(ByteView file, const Header& header, const std::vector<Color>& palette, Image& image) {
  const std::size_t rowBytes = header.RowBytes();
  const bool isTopRowFirst = header.height < 0;
  std::uint8_t* output = image.pixels.data();
  for (int y = 0; y < image.height; ++y) {
    const auto storedRow = static_cast<std::size_t>(isTopRowFirst ? image.height - 1 - y : y);
    const ByteView row = file.subspan(header.pixelsOffset + storedRow * rowBytes, rowBytes);
    for (std::size_t x = 0; x < static_cast<std::size_t>(image.width); ++x) {
      const Color color = header.HasPalette() ? palette[ReadPaletteIndex(row, x, header.bitsPerPixel)]
                                              : ReadColor(row, x, header);
      output = std::ranges::copy(color, output).out;
    }
  }
}

bool IsTransparent(const Image& image) {
  for (std::size_t alpha = 3; alpha < image.pixels.size(); alpha += 4)
    if (image.pixels[alpha] != 0) return false;
  return true;
}

void MakeOpaque(Image& image) {
  for (std::size_t alpha = 3; alpha < image.pixels.size(); alpha += 4) image.pixels[alpha] = 0xFF;
}

}  // namespace

bool IsBmp(ByteView file) {
  return file.size() >= 2 && file[0] == 'B' && file[1] == 'M';
}

/// Decodes a BMP file. Returns no value if the file is corrupt or uses an unsupported variant of the format.
std::optional<Image> Decode(ByteView file) {
  std::optional<Header> header = IsBmp(file) ? ReadHeader(file) : std::nullopt;
  if (!header || !CanReadPixels(file, *header)) return std::nullopt;

  std::vector<Color> palette;
  if (header->HasPalette()) {
    auto storedPalette = ReadPalette(file, *header);
    if (!storedPalette) return std::nullopt;
    palette = std::move(*storedPalette);
  } else {
    CompleteChannelMasks(*header);
  }

  const int width = static_cast<int>(header->width), height = static_cast<int>(std::abs(header->height));
  Image image = Images::CreateImage(PixelFormat::RGBA8, width, height);
  image.generateMipmaps = true;
  ReadPixels(file, *header, palette, image);
  // Most files have zeros in the alpha channel although the image is meant to be opaque.
  if (IsTransparent(image)) MakeOpaque(image);
  return image;
}

}  // namespace Plotvane::BmpReader
