#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Plotvane {

// Texts are UTF-8 everywhere. Stored indices, typing speeds and wrapping widths count 16-bit units: code that
// deals with those converts at its border. Whatever is not valid becomes U+FFFD.

std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);
std::u32string ToUtf32(std::string_view utf8);
std::string ToUtf8(std::u32string_view utf32);

/// Replaces every invalid sequence with U+FFFD.
std::string SanitizeUtf8(std::string_view utf8);

/// In lower case, whatever the script and the user's language.
std::string ToLower(std::string_view utf8);

/// Ignores the case of English letters only.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);

/// White space of any script.
bool IsSpace(char32_t c);

/// The text without white space at both ends.
std::string_view Trimmed(std::string_view utf8);

/// The whole number that the text is; it may have a sign, and white space around it.
std::optional<int> ToInt(std::string_view utf8);

/// How many 16-bit units the text has.
std::size_t Utf16Length(std::string_view utf8);

/// Whether cutting the text before `at` would split a surrogate pair.
inline bool SplitsSurrogatePair(std::u16string_view text, std::size_t at) {
  return at > 0 && at < text.size() && (text[at - 1] & 0xFC00) == 0xD800;
}

}  // namespace Plotvane
