#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>

namespace Plotvane::Compile {

// A story may come from a stranger. If its file names or links could lead out of its folders, compiling it
// would publish private files of the person who does so, or overwrite them.

/// Returns the path of the file with this name, relative to `folder`. The name may be stored in another
/// Unicode form. Returns nothing if there is no such file. Throws if the name or a link leads out of
/// `folder`.
std::optional<std::filesystem::path> FindFile(const std::filesystem::path& folder, const std::string& name);

/// Opens a text file of the story for reading. Throws if that isn't possible.
std::ifstream OpenSourceFile(const std::filesystem::path& file);

/// Returns an empty string if the file can't be read. Throws like `FindFile`.
std::string ReadTextFile(const std::filesystem::path& folder, const std::string& name);

/// Throws if the folder contains a link that leads out of it: files would be written to the link's target.
/// The folder needn't exist.
void CheckOutputFolder(const std::filesystem::path& folder);

}  // namespace Plotvane::Compile
