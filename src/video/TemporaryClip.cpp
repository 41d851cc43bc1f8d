#include "video/TemporaryClip.h"

#include <algorithm>
#include <chrono>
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

void ClearOld(const std::filesystem::path& folder) {
  const auto oldest = std::filesystem::file_time_type::clock::now() - std::chrono::months(1);
  std::error_code ignored;
  for (std::filesystem::directory_iterator file(folder, ignored), end; !ignored && file != end;
       file.increment(ignored)) {
    std::error_code unknown;
    if (file->last_write_time(unknown) < oldest && !unknown) std::filesystem::remove(file->path(), unknown);
  }
}

}  // namespace

std::optional<std::filesystem::path> StoreTemporaryClip(const std::filesystem::path& folder, ByteView bytes) {
  const std::string name = Md5Hex(bytes);
  const auto file = folder / (name + ".mp4");
  if (Holds(file, bytes)) {
    std::error_code ignored;
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now(), ignored);
    return file;
  }
  ClearOld(folder);
  // Another program may write the same one at this moment.
  const auto fresh = folder / (name + "-" + std::to_string(getpid()));
  std::error_code error = Files::Write(fresh, bytes, Files::Access::OwnerOnly);
  if (!error) std::filesystem::rename(fresh, file, error);
  return error ? std::nullopt : std::optional(file);
}

}  // namespace Plotvane
