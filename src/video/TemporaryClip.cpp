#include "video/TemporaryClip.h"

#include <algorithm>

#include "platform/files/Files.h"

namespace Plotvane {
namespace {

bool Holds(const std::filesystem::path& file, ByteView bytes) {
  std::error_code missing;
  if (std::filesystem::file_size(file, missing) != bytes.size() || missing) return false;
  const auto held = Files::Read(file);
  return held && std::ranges::equal(*held, bytes);
}

}  // namespace

std::optional<std::filesystem::path> StoreTemporaryClip(const std::filesystem::path& folder, ByteView bytes) {
  const auto file = folder / (Md5Hex(bytes) + ".mp4");
  if (!Holds(file, bytes) && Files::Write(file, bytes, Files::Access::OwnerOnly)) return std::nullopt;
  return file;
}

}  // namespace Plotvane
