#pragma once

#include <filesystem>
#include <optional>

#include "base/Codecs.h"

namespace Plotvane {

/// Writes a video to a file, for backends that can't play from memory. Returns no value if writing fails.
///
/// The file is named after the MD5 digest of the video, so that storing the same video again reuses it. Files
/// that weren't used for a month are deleted.
std::optional<std::filesystem::path> StoreTemporaryClip(const std::filesystem::path& folder, ByteView bytes);

}  // namespace Plotvane
