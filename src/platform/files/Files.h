#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/Codecs.h"

namespace Plotvane::Files {

enum class Access { Default, OwnerOnly };

/// The whole file; none when it is missing, a folder or unreadable.
std::optional<Bytes> Read(const std::filesystem::path& file);

/// The same into memory that is used again and again, which spares clearing it. False when there is no file.
bool Read(const std::filesystem::path& file, Bytes& into);

/// Replaces the file whole or not at all: the bytes go to a file beside it (its name followed by ".tmp"),
/// reach the disk and are moved over it. After a power cut the old or the new version is there, never a part
/// of one. Missing folders are made. Answers what went wrong; `std::errc::no_space_on_device` when the disk
/// is full.
std::error_code Write(const std::filesystem::path& file, ByteView bytes, Access access = Access::Default);

/// Joins `folder` and `relative`. Without a value if `relative` is absolute or leads out of the folder with
/// "..". Every file name from a story, a setting or a server must pass through this function.
std::optional<std::filesystem::path> ResolveInside(const std::filesystem::path& folder,
                                                   std::string_view relative);

/// Whether the text names one file directly in a folder: no separator, no "." or "..", not too long.
bool IsPlainName(std::string_view name);

/// Full paths of the files below a folder: a folder's own files first, then those of its sub-folders, in
/// the order of the file system. None when the folder can't be read.
std::optional<std::vector<std::filesystem::path>> ListRecursively(const std::filesystem::path& folder);

/// Free space on the disk that holds the folder, in MB; none when unknown.
std::optional<std::int64_t> FreeMegabytes(const std::filesystem::path& folder);

}  // namespace Plotvane::Files
