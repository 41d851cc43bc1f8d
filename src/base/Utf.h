#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Plotvane {

// All texts are UTF-8. Stored text positions, typing speeds and line widths are measured in UTF-16 code
// units. Code that uses them must convert its texts to UTF-16. All functions replace invalid characters with
// U+FFFD.

std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);
std::u32string ToUtf32(std::string_view utf8);
std::string ToUtf8(std::u32string_view utf32);

/// Replaces every invalid byte sequence with U+FFFD.
std::string SanitizeUtf8(std::string_view utf8);

/// Replaces control characters with U+FFFD, except tabs and line feeds. Texts from stories and servers must
/// pass through this function before they are printed: terminals interpret escape sequences.
std::string ReplaceControlCharacters(std::string_view utf8);

/// Converts the letters of all scripts to lower case, independently of the system's language.
std::string ToLower(std::string_view utf8);

/// Compares two strings, ignoring the case of ASCII letters.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);

/// Whether the character is white space in any script.
bool IsSpace(char32_t c);

/// Returns the text without leading and trailing white space.
std::string_view Trimmed(std::string_view utf8);

/// Replaces all occurrences of `from`. Doesn't search the inserted text, which may contain `from` again.
/// Other bytes stay unchanged, even if they are invalid.
void ReplaceAll(std::string& text, std::string_view from, std::string_view to);

/// Parses a decimal integer, which may have a sign and white space around it. Returns no value if the text is
/// anything else or the number is out of range.
std::optional<int> ToInt(std::string_view utf8);

/// Returns the text's length in UTF-16 code units.
std::size_t Utf16Length(std::string_view utf8);

/// Whether cutting the text at `position` would separate the two halves of a surrogate pair.
inline bool SplitsSurrogatePair(std::u16string_view text, std::size_t position) {
  return position > 0 && position < text.size() && (text[position - 1] & 0xFC00) == 0xD800;
}

}  // namespace Plotvane
