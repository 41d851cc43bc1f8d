#include "video/TemporaryClip.h"

#include <algorithm>
#include <string>

#include <unistd.h>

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
  const std::string name = Md5Hex(bytes);
  const auto file = folder / (name + ".mp4");
  if (Holds(file, bytes)) return file;
  // Another program may write the same one at this moment.
  const auto fresh = folder / (name + "-" + std::to_string(getpid()));
  std::error_code error = Files::Write(fresh, bytes, Files::Access::OwnerOnly);
  if (!error) std::filesystem::rename(fresh, file, error);
  return error ? std::nullopt : std::optional(file);
}

}  // namespace Plotvane
