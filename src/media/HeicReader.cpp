#include <string_view>

#include "base/Log.h"
#include "media/ImageReaders.h"

// A HEIC file consists of nested boxes. Each begins with its total size and a four-letter type.
namespace Plotvane::HeicReader {
namespace {

std::uint32_t ReadBigEndian(ByteView file, std::size_t offset) {
  return std::uint32_t{file[offset]} << 24 | std::uint32_t{file[offset + 1]} << 16 |
         std::uint32_t{file[offset + 2]} << 8 | file[offset + 3];
}

/// Returns the content of the first box with this type, or an empty view if there is none.
ByteView FindBox(ByteView boxes, std::string_view type) {
  constexpr std::size_t BoxHeaderSize = 8;
  while (boxes.size() > BoxHeaderSize) {
    const std::uint32_t size = ReadBigEndian(boxes, 0);
    if (size < BoxHeaderSize || size > boxes.size()) return {};
    if (AsText(boxes.subspan(4, 4)) == type) return boxes.subspan(BoxHeaderSize, size - BoxHeaderSize);
    boxes = boxes.subspan(size);
  }
  return {};
}

/// Whether the file contains the size of its image, as every valid file does.
bool HasImageSize(ByteView file) {
  // The content of the boxes "meta" and "ispe" begins with a version and flags.
  constexpr std::size_t VersionSize = 4;
  const ByteView metadata = FindBox(file, "meta");
  if (metadata.size() <= VersionSize) return false;
  const ByteView properties = FindBox(FindBox(metadata.subspan(VersionSize), "iprp"), "ipco");
  const ByteView imageSize = FindBox(properties, "ispe");
  if (imageSize.size() < VersionSize + 8) return false;
  const std::uint32_t width = ReadBigEndian(imageSize, VersionSize);
  const std::uint32_t height = ReadBigEndian(imageSize, VersionSize + 4);
  return width > 0 && height > 0;
}

}  // namespace

bool IsHeic(ByteView file) {
  if (file.size() < 12 || AsText(file.subspan(5, 3)) != "typ") return false;
  const std::string_view brand = AsText(file.subspan(8, 4));
  return brand == "heic" || brand == "mif1";
}

std::optional<Image> Decode(ByteView file) {
  if (HasImageSize(file)) Log::Error("HEIC is not supported on this platform");
  return std::nullopt;
}

}  // namespace Plotvane::HeicReader
