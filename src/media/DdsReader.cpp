#include <algorithm>
#include <cstring>
#include <string_view>

#include "media/ImageReaders.h"

namespace Plotvane::DdsReader {
namespace {

constexpr std::size_t SignatureSize = 4, HeaderSize = 124;
/// Offset of the pixels, which begin with the largest mip level.
constexpr std::size_t PixelsOffset = SignatureSize + HeaderSize;

// Bits of `Header::flags`.
constexpr std::uint32_t HasMipLevels = 0x20000;
// Bits of `Header::pixelFlags`.
constexpr std::uint32_t HasAlpha = 1, IsAlphaOnly = 2, HasFourCc = 4, IsRgb = 0x40, IsLuminance = 0x20000;

/// The header fields that matter for decoding.
struct Header {
  std::uint32_t headerSize, flags, height, width;
  /// Only valid if `flags` contains `HasMipLevels`.
  std::uint32_t storedMipLevels;
  std::uint32_t pixelFlags;
  /// Name of the compression method, such as "DXT1".
  std::string_view fourCc;
  std::uint32_t bitsPerPixel, redMask, greenMask, blueMask, alphaMask;

  bool HasMasks(std::uint32_t red, std::uint32_t green, std::uint32_t blue) const {
    return redMask == red && greenMask == green && blueMask == blue;
  }
  std::uint32_t MipLevels() const { return flags & HasMipLevels ? std::max(1u, storedMipLevels) : 1; }
};

/// Reads the header of a DDS file. The file must be at least as long as the header.
Header ReadHeader(ByteView file) {
  const auto field = [&](std::size_t offset) { return Images::ReadNumber(file, offset); };
  return {.headerSize = field(4),
          .flags = field(8),
          .height = field(12),
          .width = field(16),
          .storedMipLevels = field(28),
          .pixelFlags = field(80),
          .fourCc = AsText(file.subspan(84, 4)),
          .bitsPerPixel = field(88),
          .redMask = field(92),
          .greenMask = field(96),
          .blueMask = field(100),
          .alphaMask = field(104)};
}

/// The pixel format of the decoded image, and the conversions that the stored pixels need.
struct StoredFormat {
  PixelFormat format;
  /// Whether the file stores blue before red.
  bool isBgr = false;
  /// Whether the stored alpha is undefined and must be replaced with 255.
  bool hasUndefinedAlpha = false;
};

/// Returns no value if the format isn't supported.
std::optional<StoredFormat> FindCompressedFormat(const Header& header) {
  if (header.fourCc == "DXT1") return StoredFormat{PixelFormat::BC1};
  if (header.fourCc == "DXT5") return StoredFormat{PixelFormat::BC3};
  return std::nullopt;
}

/// Identifies an uncompressed pixel format by its masks, which tell which bits of a pixel contain each color.
/// Returns no value if the format isn't supported.
std::optional<StoredFormat> FindRgbFormat(const Header& header) {
  const bool hasAlpha = header.pixelFlags & HasAlpha;
  const bool isBgr = header.HasMasks(0xFF0000, 0xFF00, 0xFF);
  const bool has8BitChannels = isBgr || header.HasMasks(0xFF, 0xFF00, 0xFF0000);
  if (has8BitChannels && header.bitsPerPixel == 24) return StoredFormat{PixelFormat::RGB8, isBgr};
  if (has8BitChannels && header.bitsPerPixel == 32) return StoredFormat{PixelFormat::RGBA8, isBgr, !hasAlpha};

  if (header.bitsPerPixel != 16) return std::nullopt;
  if (header.HasMasks(0xF800, 0x7E0, 0x1F)) return StoredFormat{PixelFormat::RGB565};
  if (hasAlpha && header.HasMasks(0xF00, 0xF0, 0xF) && header.alphaMask == 0xF000)
    return StoredFormat{PixelFormat::ARGB4444};
  if (hasAlpha && header.HasMasks(0xF000, 0xF00, 0xF0) && header.alphaMask == 0xF)
    return StoredFormat{PixelFormat::RGBA4444};
  return std::nullopt;
}

/// Returns no value if the format isn't supported.
std::optional<StoredFormat> FindFormat(const Header& header) {
  if (header.pixelFlags & HasFourCc) return FindCompressedFormat(header);
  if (header.pixelFlags & IsRgb) return FindRgbFormat(header);
  const bool isAlphaOnly = header.pixelFlags & IsAlphaOnly, isLuminance = header.pixelFlags & IsLuminance;
  const bool hasOneChannel = isAlphaOnly != isLuminance;
  if (hasOneChannel && header.bitsPerPixel == 8) return StoredFormat{PixelFormat::Alpha8};
  return std::nullopt;
}

/// Sets the alpha of all RGBA8 pixels to 255.
void MakeOpaque(Bytes& pixels) {
  for (std::size_t alpha = 3; alpha < pixels.size(); alpha += 4) pixels[alpha] = 0xFF;
}

bool HasValidSize(const Header& header) {
  return Images::IsValidSize(header.width, header.height) &&
         header.MipLevels() <= Images::MaxMipLevels(header.width, header.height);
}

/// Copies the mip levels of an image, except for the `skippedLevels` largest ones. Returns no value if the
/// file is too short.
std::optional<Image> CopyMipLevels(ByteView file, const Header& header, PixelFormat format,
                                   int skippedLevels) {
  const int width = static_cast<int>(header.width), height = static_cast<int>(header.height);
  Image image;
  image.format = format;
  image.width = std::max(1, width >> skippedLevels);
  image.height = std::max(1, height >> skippedLevels);
  image.mipLevels = static_cast<int>(header.MipLevels()) - skippedLevels;
  const std::size_t start = PixelsOffset + ImageBytes(format, width, height, skippedLevels);
  const std::size_t size = ImageBytes(format, image.width, image.height, image.mipLevels);
  if (file.size() < start || file.size() - start < size) return std::nullopt;
  const ByteView pixels = file.subspan(start, size);
  image.pixels.assign(pixels.begin(), pixels.end());
  return image;
}

}  // namespace

bool IsDds(ByteView file) {
  return file.size() >= SignatureSize && std::memcmp(file.data(), "DDS ", SignatureSize) == 0;
}

/// Decodes a DDS file, which can contain its image in several sizes: the mip levels. Leaves out the
/// `skippedMipLevels` largest ones, but never the smallest one.
std::optional<Image> Decode(ByteView file, int skippedMipLevels) {
  if (!IsDds(file) || file.size() < PixelsOffset) return std::nullopt;
  const Header header = ReadHeader(file);
  const auto storedFormat = FindFormat(header);
  if (header.headerSize != HeaderSize || !storedFormat || !HasValidSize(header)) return std::nullopt;
  const int smallestLevel = static_cast<int>(header.MipLevels()) - 1;
  const int skippedLevels = std::clamp(skippedMipLevels, 0, smallestLevel);
  std::optional<Image> image = CopyMipLevels(file, header, storedFormat->format, skippedLevels);
  if (!image) return std::nullopt;
  if (storedFormat->isBgr) Images::SwapRedAndBlue(image->pixels, header.bitsPerPixel / 8);
  if (storedFormat->hasUndefinedAlpha) MakeOpaque(image->pixels);
  return image;
}

}  // namespace Plotvane::DdsReader
