#include "platform/files/Files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <mutex>
#include <thread>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Plotvane::Files {
namespace fs = std::filesystem;
namespace {

constexpr std::string_view TemporarySuffix = ".tmp";
/// Maximum length of a file name on common file systems, in bytes.
constexpr std::size_t MaxNameLength = 255;

std::error_code LastError() {
  return {errno, std::generic_category()};
}

/// RAII wrapper for a file descriptor.
class OpenFile {
 public:
  OpenFile(const fs::path& path, int flags, mode_t mode = 0)
      : descriptor(open(path.c_str(), flags | O_CLOEXEC, mode)) {}
  ~OpenFile() { Close(); }
  OpenFile(const OpenFile&) = delete;
  OpenFile& operator=(const OpenFile&) = delete;

  explicit operator bool() const { return descriptor >= 0; }
  int Descriptor() const { return descriptor; }
  /// Returns false on failure. Must be checked after writing: some file systems don't report a full disk
  /// before the file is closed.
  bool Close() {
    if (descriptor < 0) return true;
    const int result = close(descriptor);
    descriptor = -1;
    return result == 0;
  }

 private:
  int descriptor;
};

/// Writes a new file and waits until it is on the disk.
std::error_code WriteNewFile(const fs::path& path, ByteView bytes, Access access) {
  // Delete a file left over from an interrupted write: overwriting it would keep its permissions or, if it is
  // a symbolic link, overwrite the target.
  unlink(path.c_str());
  OpenFile file(path, O_WRONLY | O_CREAT | O_EXCL, access == Access::OwnerOnly ? 0600 : 0644);
  if (!file) return LastError();
  while (!bytes.empty()) {
    const ssize_t written = write(file.Descriptor(), bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return LastError();
    bytes = bytes.subspan(static_cast<std::size_t>(written));
  }
  if (fsync(file.Descriptor()) != 0 || !file.Close()) return LastError();
  return {};
}

/// Adds the files of a folder and its subfolders to `files`. Returns false if the folder can't be read;
/// unreadable subfolders are left out.
bool CollectFiles(const fs::path& folder, std::vector<fs::path>& files) {
  std::error_code error;
  std::vector<fs::path> subfolders;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    if (!entry->is_directory(ignored)) {
      files.push_back(entry->path());
    } else if (!entry->is_symlink(ignored)) {
      // Skip symbolic links to folders: they could form a loop.
      subfolders.push_back(entry->path());
    }
  }
  if (error) return false;
  for (const fs::path& subfolder : subfolders) CollectFiles(subfolder, files);
  return true;
}

}  // namespace

std::optional<Bytes> Read(const fs::path& path) {
  Bytes bytes;
  return Read(path, bytes) ? std::optional(std::move(bytes)) : std::nullopt;
}

/// Replaces the content of `buffer` with that of a file. Returns false if the file can't be read.
bool Read(const fs::path& path, Bytes& buffer) {
  // Without O_NONBLOCK, opening a named pipe would block until another program writes to it.
  const OpenFile file(path, O_RDONLY | O_NONBLOCK);
  struct stat status {};
  if (!file || fstat(file.Descriptor(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
  buffer.resize(static_cast<std::size_t>(status.st_size));
  std::size_t length = 0;
  while (length < buffer.size()) {
    const ssize_t count = read(file.Descriptor(), buffer.data() + length, buffer.size() - length);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return false;
    if (count == 0) break;
    length += static_cast<std::size_t>(count);
  }
  // The file may have been truncated while it was being read.
  buffer.resize(length);
  return true;
}

/// Writes a temporary file and renames it, so that a power failure can't leave an incomplete file.
std::error_code Write(const fs::path& file, ByteView bytes, Access access) {
  std::error_code error;
  const fs::path folder = file.has_parent_path() ? file.parent_path() : fs::path(".");
  fs::create_directories(folder, error);
  if (error) return error;

  // Two threads that write the same file use the same temporary file, so the second one has to wait. The hash
  // of the path selects the mutex.
  static std::array<std::mutex, 64> mutexes;
  const std::lock_guard lock(mutexes[fs::hash_value(file) % mutexes.size()]);
  fs::path temporaryFile = file;
  temporaryFile += TemporarySuffix;
  error = WriteNewFile(temporaryFile, bytes, access);
  if (!error && rename(temporaryFile.c_str(), file.c_str()) != 0) error = LastError();
  if (error) unlink(temporaryFile.c_str());
  return error;
}

/// Joins both paths. Returns nothing if the result is outside of the folder.
std::optional<fs::path> ResolveInside(const fs::path& folder, std::string_view relative) {
  const fs::path relativePath(relative);
  if (relativePath.is_absolute() || relative.find('\0') != std::string_view::npos) return std::nullopt;
  std::error_code error;
  const fs::path root = fs::absolute(folder, error);
  if (error) return std::nullopt;
  // Resolves ".." within the path: "a/../b" becomes "b", while "../b" still begins with "..".
  const fs::path resolved =
      (root / relativePath).lexically_normal().lexically_relative(root.lexically_normal());
  if (resolved.empty() || *resolved.begin() == "..") return std::nullopt;
  return resolved == "." ? folder : folder / resolved;
}

bool IsValidFileName(std::string_view name) {
  const std::string_view forbidden("/\\\0", 3);
  // Leave space for the suffix of the temporary file that `Write` creates.
  const bool isTooLong = name.size() + TemporarySuffix.size() > MaxNameLength;
  return !name.empty() && name != "." && name != ".." && !isTooLong &&
         name.find_first_of(forbidden) == std::string_view::npos;
}

std::vector<fs::path> List(const fs::path& folder) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignoredError;
    if (!entry->is_directory(ignoredError)) files.push_back(entry->path());
  }
  return files;
}

std::optional<std::vector<fs::path>> ListRecursively(const fs::path& folder) {
  std::vector<fs::path> files;
  if (!CollectFiles(folder, files)) return std::nullopt;
  return files;
}

/// Locks a folder, so that no other process can lock it until this one exits. Returns false if another
/// process still has the lock after `timeout`.
bool LockFolder(const fs::path& folder, std::chrono::milliseconds timeout) {
  constexpr std::chrono::milliseconds RetryDelay{100};
  // The descriptor stays open, because closing it would release the lock.
  const int descriptor = open(folder.c_str(), O_RDONLY | O_CLOEXEC);
  while (true) {
    const bool isLocked = flock(descriptor, LOCK_EX | LOCK_NB) == 0;
    // After any other error, continue without a lock: some file systems don't support locks.
    const bool isLockedElsewhere = !isLocked && errno == EWOULDBLOCK;
    if (!isLockedElsewhere) return true;
    if (timeout <= timeout.zero()) return false;
    std::this_thread::sleep_for(RetryDelay);
    timeout -= RetryDelay;
  }
}

std::optional<std::int64_t> GetFreeDiskMegabytes(const fs::path& folder) {
  constexpr std::uintmax_t bytesPerMegabyte = 1024 * 1024;
  std::error_code error;
  const fs::space_info space = fs::space(folder, error);
  if (error) return std::nullopt;
  return static_cast<std::int64_t>(std::min<std::uintmax_t>(space.available / bytesPerMegabyte, INT64_MAX));
}

}  // namespace Plotvane::Files
