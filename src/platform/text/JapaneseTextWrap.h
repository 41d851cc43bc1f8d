#pragma once

#include <string>
#include <string_view>

namespace Plotvane::JapaneseTextWrap {

/// Breaks the text every `width` characters, a little earlier where a line would begin with a character that
/// must not begin one. Line breaks of the text itself are not kept.
std::string Wrap(std::string_view text, int width);
bool CanStartLine(char16_t character);
/// Whether the text is mostly Japanese.
bool IsJapaneseText(std::string_view text);

}  // namespace Plotvane::JapaneseTextWrap
