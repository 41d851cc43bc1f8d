#include "video/TemporaryClip.h"

#include <algorithm>
#include <chrono>
#include <string>

#include <unistd.h>

#include "platform/files/Files.h"

namespace Plotvane {
namespace {

bool HasContent(const std::filesystem::path& file, ByteView expectedContent) {
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(file, error);
  if (error || size != expectedContent.size()) return false;
  const auto content = Files::Read(file);
  return content && std::ranges::equal(*content, expectedContent);
}

void DeleteUnusedClips(const std::filesystem::path& folder) {
  const auto expiryTime = std::filesystem::file_time_type::clock::now() - std::chrono::months(1);
  for (const std::filesystem::path& file : Files::List(folder)) {
    std::error_code error;
    const auto lastUse = std::filesystem::last_write_time(file, error);
    if (!error && lastUse < expiryTime) std::filesystem::remove(file, error);
  }
}

}  // namespace

/// Writes a video to a file, for players that can't read it from memory. The file is named after the MD5
/// digest of the video, so that storing the same video again reuses it. Returns no value if writing fails.
std::optional<std::filesystem::path> StoreTemporaryClip(const std::filesystem::path& folder, ByteView bytes) {
  const std::string name = Md5Hex(bytes);
  const auto file = folder / (name + ".mp4");
  if (HasContent(file, bytes)) {
    // Record the use, so that `DeleteUnusedClips` keeps the file.
    std::error_code ignored;
    std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now(), ignored);
    return file;
  }
  DeleteUnusedClips(folder);
  // Write to a file whose name contains the process id, then rename it: another process may be storing the
  // same video.
  const auto unfinishedFile = folder / (name + "-" + std::to_string(getpid()));
  std::error_code error = Files::Write(unfinishedFile, bytes, Files::Access::OwnerOnly);
  if (!error) std::filesystem::rename(unfinishedFile, file, error);
  if (error) return std::nullopt;
  return file;
}

}  // namespace Plotvane
