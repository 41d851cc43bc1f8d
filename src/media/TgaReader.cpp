#include <algorithm>

#include "media/ImageReaders.h"

namespace Plotvane::TgaReader {
namespace {

constexpr std::size_t HeaderSize = 18;

/// Fills the pixels from packets, each one pixel repeated or some in a row. False when they end early.
bool ReadRuns(ByteView packets, std::size_t pixelBytes, Bytes& pixels) {
  for (std::size_t done = 0; done < pixels.size();) {
    if (packets.empty()) return false;
    const bool isRun = packets[0] & 0x80;
    const std::size_t bytes = ((packets[0] & 0x7Fu) + 1) * pixelBytes, stored = isRun ? pixelBytes : bytes;
    if (packets.size() - 1 < stored || pixels.size() - done < bytes) return false;
    for (std::size_t i = 0; i < bytes; ++i) pixels[done + i] = packets[1 + i % stored];
    done += bytes;
    packets = packets.subspan(1 + stored);
  }
  return true;
}

}  // namespace

bool IsTga(ByteView file) {
  if (file.size() < HeaderSize || file[1] != 0) return false;
  const bool hasColorMap =
      std::any_of(file.begin() + 3, file.begin() + 8, [](int byte) { return byte != 0; });
  return !hasColorMap && (file[16] == 8 || file[16] == 24 || file[16] == 32);
}

std::optional<Image> Decode(ByteView file) {
  if (!IsTga(file) || file[16] == 8) return std::nullopt;
  const int width = static_cast<int>(Images::Number(file, 12, 2));
  const int height = static_cast<int>(Images::Number(file, 14, 2));
  const std::size_t pixelBytes = file[16] / 8u, start = HeaderSize + file[0];
  const bool topRowFirst = file[17] & 0x20, runs = file[2] >= 9 && file[2] <= 11;
  if (!Images::IsValidSize(width, height) || file.size() < start) return std::nullopt;

  const ByteView data = file.subspan(start);
  const std::size_t size = MipLevelBytes(PixelFormat::BGRA8, width, height) / 4 * pixelBytes;
  // A run packs 128 pixels.
  if (data.size() < (runs ? size / 128 : size)) return std::nullopt;
  Image image = Images::Make(pixelBytes == 4 ? PixelFormat::BGRA8 : PixelFormat::RGB8, width, height);
  if (!runs) {
    std::copy_n(data.begin(), size, image.pixels.begin());
  } else if (!ReadRuns(data, pixelBytes, image.pixels)) {
    return std::nullopt;
  }

  if (topRowFirst) {
    const auto row = static_cast<std::ptrdiff_t>(size / static_cast<std::size_t>(height));
    for (auto low = image.pixels.begin(), high = image.pixels.end() - row; low < high;
         low += row, high -= row) {
      std::swap_ranges(low, low + row, high);
    }
  }
  if (pixelBytes == 3) {
    for (std::size_t i = 0; i < size; i += 3) std::swap(image.pixels[i], image.pixels[i + 2]);
  }
  return image;
}

}  // namespace Plotvane::TgaReader
