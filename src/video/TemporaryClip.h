#pragma once

#include <filesystem>
#include <optional>

#include "base/Codecs.h"

namespace Plotvane {

/// Puts a video into a file for those who can only play files: one named by the MD5 digest of the bytes,
/// which is written once. Copies that nobody has asked for in a month make room. None when it can't be
/// written.
std::optional<std::filesystem::path> StoreTemporaryClip(const std::filesystem::path& folder, ByteView bytes);

}  // namespace Plotvane
