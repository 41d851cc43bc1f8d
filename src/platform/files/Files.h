#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane::Files {

enum class Access { Default, OwnerOnly };

/// Returns the content of a file. Returns nothing if the file is missing, unreadable or a folder.
std::optional<Bytes> Read(const std::filesystem::path& file);

/// Reads a file into an existing buffer, which saves allocating and clearing memory for each file. Returns
/// false if the file is missing, unreadable or a folder.
bool Read(const std::filesystem::path& file, Bytes& buffer);

/// Replaces a file atomically: after a power failure, it has either its old or its new content. The content
/// is first written to a temporary file in the same folder, with the suffix ".tmp". Creates missing folders.
/// Returns `std::errc::no_space_on_device` if the disk is full.
std::error_code Write(const std::filesystem::path& file, ByteView bytes, Access access = Access::Default);

/// Joins `folder` and `relative`. Returns nothing if `relative` is absolute or leads out of the folder with
/// "..". Every file name from a story, a setting or a server must pass through this function.
std::optional<std::filesystem::path> ResolveInside(const std::filesystem::path& folder,
                                                   std::string_view relative);

/// Whether the string is a valid file name: it has no separators, isn't "." or "..", and isn't too long.
bool IsValidFileName(std::string_view name);

/// Returns the full paths of the files in a folder, without those in its subfolders.
std::vector<std::filesystem::path> List(const std::filesystem::path& folder);

/// Returns the full paths of all files in a folder and its subfolders. Each folder's own files come first.
/// Returns nothing if the folder can't be read.
std::optional<std::vector<std::filesystem::path>> ListRecursively(const std::filesystem::path& folder);

/// Locks a folder until the process exits. Returns false if another process still has the lock after
/// `timeout`. If the file system doesn't support locks, returns true without locking the folder.
bool LockFolder(const std::filesystem::path& folder, std::chrono::milliseconds timeout);

/// Returns the free space on the folder's disk in MB. Returns nothing if it can't be determined.
std::optional<std::int64_t> GetFreeDiskMegabytes(const std::filesystem::path& folder);

}  // namespace Plotvane::Files
