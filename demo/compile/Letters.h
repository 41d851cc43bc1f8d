#pragma once

#include <string>
#include <string_view>

namespace Plotvane::Compile {

// Unicode has several encodings for texts that look the same. Keyboards, web pages and file systems differ in
// those that they use, so names must be normalized before they are compared.

/// Combines letters with the accents that follow them, similar to Unicode's NFC. macOS stores the "ä" in a
/// file name as "a" and an accent.
std::string ComposeAccents(std::string_view text);

/// Composes accents, replaces special spaces with ordinary ones and removes invisible characters.
std::string Plain(std::string_view text);

/// Whether the character belongs to Unicode's category of spaces, such as the no-break space.
bool IsSpaceSeparator(char32_t character);

}  // namespace Plotvane::Compile
