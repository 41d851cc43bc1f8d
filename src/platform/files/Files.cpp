#include "platform/files/Files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <mutex>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Plotvane::Files {
namespace fs = std::filesystem;
namespace {

constexpr std::string_view AsideSuffix = ".tmp";
constexpr std::size_t LongestName = 255;

std::error_code LastError() {
  return {errno, std::generic_category()};
}

class OpenFile {
 public:
  OpenFile(const fs::path& path, int flags, mode_t mode = 0)
      : handle(open(path.c_str(), flags | O_CLOEXEC, mode)) {}
  ~OpenFile() { Close(); }
  OpenFile(const OpenFile&) = delete;
  OpenFile& operator=(const OpenFile&) = delete;

  explicit operator bool() const { return handle >= 0; }
  int Handle() const { return handle; }
  /// Some file systems report a full disk only here.
  bool Close() { return handle < 0 || close(std::exchange(handle, -1)) == 0; }

 private:
  int handle;
};

std::error_code WriteAside(const fs::path& aside, ByteView bytes, Access access) {
  // Made anew, so that neither the rights nor the link target of a left-over file matter.
  unlink(aside.c_str());
  OpenFile file(aside, O_WRONLY | O_CREAT | O_EXCL, access == Access::OwnerOnly ? 0600 : 0644);
  if (!file) return LastError();
  while (!bytes.empty()) {
    const ssize_t written = write(file.Handle(), bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return LastError();
    bytes = bytes.subspan(static_cast<std::size_t>(written));
  }
  if (fsync(file.Handle()) != 0 || !file.Close()) return LastError();
  return {};
}

bool ListInto(const fs::path& folder, std::vector<fs::path>& files) {
  std::error_code error;
  std::vector<fs::path> subFolders;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code unreadable;
    // Linked folders are left out: they can lead in a circle.
    if (!entry->is_directory(unreadable))
      files.push_back(entry->path());
    else if (!entry->is_symlink(unreadable))
      subFolders.push_back(entry->path());
  }
  if (error) return false;
  for (const fs::path& subFolder : subFolders) ListInto(subFolder, files);
  return true;
}

}  // namespace

std::optional<Bytes> Read(const fs::path& path) {
  Bytes bytes;
  return Read(path, bytes) ? std::optional(std::move(bytes)) : std::nullopt;
}

bool Read(const fs::path& path, Bytes& into) {
  // A pipe would wait for whoever writes into it.
  const OpenFile file(path, O_RDONLY | O_NONBLOCK);
  struct stat status {};
  if (!file || fstat(file.Handle(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  into.resize(static_cast<std::size_t>(status.st_size));
  std::size_t length = 0;
  while (length < into.size()) {
    const ssize_t got = read(file.Handle(), into.data() + length, into.size() - length);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return false;
    if (got == 0) break;
    length += static_cast<std::size_t>(got);
  }
  into.resize(length);
  return true;
}

std::error_code Write(const fs::path& file, ByteView bytes, Access access) {
  std::error_code error;
  const fs::path folder = file.has_parent_path() ? file.parent_path() : fs::path(".");
  fs::create_directories(folder, error);
  if (error) return error;

  // Two writers of one file take turns at the file aside.
  static std::array<std::mutex, 64> turns;
  const std::lock_guard turn(turns[fs::hash_value(file) % turns.size()]);
  fs::path aside = file;
  aside += AsideSuffix;
  error = WriteAside(aside, bytes, access);
  if (!error && rename(aside.c_str(), file.c_str()) != 0) error = LastError();
  if (error) unlink(aside.c_str());
  return error;
}

std::optional<fs::path> ResolveInside(const fs::path& folder, std::string_view relative) {
  const fs::path name(relative);
  if (name.is_absolute() || relative.find('\0') != std::string_view::npos) return std::nullopt;
  std::error_code error;
  const fs::path root = fs::absolute(folder, error);
  if (error) return std::nullopt;
  const fs::path inside = (root / name).lexically_normal().lexically_relative(root.lexically_normal());
  if (inside.empty() || *inside.begin() == "..") return std::nullopt;
  return inside == "." ? folder : folder / inside;
}

bool IsPlainName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.size() + AsideSuffix.size() <= LongestName &&
         name.find_first_of(std::string_view("/\\\0", 3)) == std::string_view::npos;
}

std::optional<std::vector<fs::path>> ListRecursively(const fs::path& folder) {
  std::vector<fs::path> files;
  if (!ListInto(folder, files)) return std::nullopt;
  return files;
}

std::optional<std::int64_t> FreeMegabytes(const fs::path& folder) {
  std::error_code error;
  const fs::space_info space = fs::space(folder, error);
  if (error) return std::nullopt;
  return static_cast<std::int64_t>(std::min<std::uintmax_t>(space.available / (1024 * 1024), INT64_MAX));
}

}  // namespace Plotvane::Files
