#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace Plotvane::Compile {

// What looks the same is the same, whatever keyboards, web pages and file systems make of it.

/// Each letter in one piece. A Mac writes those of file names in two: an "a", and then its dots.
std::string Composed(std::string_view text);

/// Also with ordinary blanks only, and without signs that nobody sees.
std::string Plain(std::string_view text);

/// A no-break space is one, too.
bool IsBlank(char32_t letter);

/// Where the file of that name is, however its letters are stored.
std::filesystem::path FileAt(const std::filesystem::path& folder, const std::string& name);
/// What stands in it; nothing when it can't be read.
std::string ReadText(const std::filesystem::path& folder, const std::string& name);

}  // namespace Plotvane::Compile
