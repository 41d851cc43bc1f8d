#include <cstring>
#include <string_view>

#include "base/Log.h"
#include "media/ImageReaders.h"

namespace Plotvane::HeicReader {
namespace {

std::uint32_t BigEndian(ByteView file, std::size_t at) {
  return std::uint32_t{file[at]} << 24 | std::uint32_t{file[at + 1]} << 16 |
         std::uint32_t{file[at + 2]} << 8 | file[at + 3];
}

/// What stands in the first box of a type; empty when there is none.
ByteView Find(ByteView boxes, std::string_view type) {
  while (boxes.size() > 8) {
    const std::uint32_t size = BigEndian(boxes, 0);
    if (size < 8 || size > boxes.size()) return {};
    if (AsText(boxes.subspan(4, 4)) == type) return boxes.subspan(8, size - 8);
    boxes = boxes.subspan(size);
  }
  return {};
}

/// Whether it is a whole picture that another device would show.
bool HasSize(ByteView file) {
  const ByteView meta = Find(file, "meta");
  if (meta.size() <= 4) return false;
  const ByteView extent = Find(Find(Find(meta.subspan(4), "iprp"), "ipco"), "ispe");
  return extent.size() >= 12 && BigEndian(extent, 4) > 0 && BigEndian(extent, 8) > 0;
}

}  // namespace

bool IsHeic(ByteView file) {
  if (file.size() < 12 || AsText(file.subspan(5, 3)) != "typ") return false;
  const std::string_view brand = AsText(file.subspan(8, 4));
  return brand == "heic" || brand == "mif1";
}

std::optional<Image> Decode(ByteView file) {
  if (HasSize(file)) Log::Error("HEIC is not supported on this platform");
  return std::nullopt;
}

}  // namespace Plotvane::HeicReader
