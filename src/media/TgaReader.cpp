#include <algorithm>

#include "media/ImageReaders.h"

namespace Plotvane::TgaReader {
namespace {

constexpr std::size_t HeaderSize = 18;

struct Header {
  /// Length of the text that some files store between the header and the pixels.
  std::size_t commentBytes;
  int width, height;
  std::size_t bitsPerPixel;
  bool isRunLengthEncoded, isTopRowFirst;
};

Header ReadHeader(ByteView file) {
  const int imageType = file[2];
  constexpr int FirstRunLengthType = 9, LastRunLengthType = 11;
  constexpr int TopRowFirstFlag = 0x20;
  return {.commentBytes = file[0],
          .width = static_cast<int>(Images::ReadNumber(file, 12, /*bytes=*/2)),
          .height = static_cast<int>(Images::ReadNumber(file, 14, /*bytes=*/2)),
          .bitsPerPixel = file[16],
          .isRunLengthEncoded = imageType >= FirstRunLengthType && imageType <= LastRunLengthType,
          .isTopRowFirst = (file[17] & TopRowFirstFlag) != 0};
}

constexpr std::size_t MaxPixelsPerPacket = 128;

/// Decodes run-length encoded pixels, which are stored in packets. The first byte of a packet contains its
/// number of pixels minus 1. If its highest bit is set, a single pixel follows, which is repeated. Otherwise,
/// all pixels follow. Returns false if the data is corrupt.
bool DecodePackets(ByteView packets, std::size_t pixelBytes, Bytes& pixels) {
  std::size_t decodedBytes = 0;
  while (decodedBytes < pixels.size()) {
    if (packets.empty()) return false;
    const bool isRepeated = packets[0] & 0x80;
    const std::size_t pixelCount = (packets[0] & 0x7Fu) + 1;
    packets = packets.subspan(1);
    const std::size_t bytes = pixelCount * pixelBytes, storedBytes = isRepeated ? pixelBytes : bytes;
    if (packets.size() < storedBytes || pixels.size() - decodedBytes < bytes) return false;
    const ByteView storedPixels = packets.first(storedBytes);
    const std::size_t end = decodedBytes + bytes;
    for (; decodedBytes < end; decodedBytes += storedBytes)
      std::ranges::copy(storedPixels, &pixels[decodedBytes]);
    packets = packets.subspan(storedBytes);
  }
  return true;
}

/// Reads the pixels in the order of the file. Returns false if the data is corrupt. Uncompressed data must be
/// long enough.
bool ReadPixels(ByteView data, const Header& header, Bytes& pixels) {
  if (header.isRunLengthEncoded) return DecodePackets(data, header.bitsPerPixel / 8, pixels);
  std::copy_n(data.begin(), pixels.size(), pixels.begin());
  return true;
}

void FlipRows(Bytes& pixels, int height) {
  const auto rowBytes = static_cast<std::ptrdiff_t>(pixels.size() / static_cast<std::size_t>(height));
  auto low = pixels.begin(), high = pixels.end() - rowBytes;
  while (low < high) {
    std::swap_ranges(low, low + rowBytes, high);
    low += rowBytes;
    high -= rowBytes;
  }
}

}  // namespace

bool IsTga(ByteView file) {
  if (file.size() < HeaderSize) return false;
  // Files with a palette aren't supported. In all others, the palette's fields are 0.
  const bool hasPalette = std::any_of(file.begin() + 3, file.begin() + 8, [](int byte) { return byte != 0; });
  const int paletteType = file[1], bitsPerPixel = file[16];
  return paletteType == 0 && !hasPalette && (bitsPerPixel == 8 || bitsPerPixel == 24 || bitsPerPixel == 32);
}

/// Decodes a TGA file with 24 or 32 bits per pixel. Returns no value if the file is corrupt or has another
/// format.
std::optional<Image> Decode(ByteView file) {
  if (!IsTga(file)) return std::nullopt;
  const Header header = ReadHeader(file);
  const std::size_t pixelsOffset = HeaderSize + header.commentBytes;
  const bool isGrayscale = header.bitsPerPixel == 8;
  if (isGrayscale || !Images::IsValidSize(header.width, header.height) || file.size() < pixelsOffset)
    return std::nullopt;

  const ByteView data = file.subspan(pixelsOffset);
  const bool hasAlpha = header.bitsPerPixel == 32;
  const PixelFormat format = hasAlpha ? PixelFormat::BGRA8 : PixelFormat::RGB8;
  const std::size_t size = MipLevelBytes(format, header.width, header.height);
  // Reject files that are too short before memory is allocated for the image.
  const std::size_t minDataBytes = header.isRunLengthEncoded ? size / MaxPixelsPerPacket : size;
  if (data.size() < minDataBytes) return std::nullopt;
  Image image = Images::CreateImage(format, header.width, header.height);
  if (!ReadPixels(data, header, image.pixels)) return std::nullopt;
  if (header.isTopRowFirst) FlipRows(image.pixels, header.height);
  // The file stores blue before red. `PixelFormat` supports this order only for pixels with alpha.
  if (!hasAlpha) Images::SwapRedAndBlue(image.pixels, /*pixelBytes=*/3);
  return image;
}

}  // namespace Plotvane::TgaReader
