#pragma once

#include <string>
#include <string_view>

namespace Plotvane::JapaneseTextWrap {

/// Breaks the text every `width` characters, a little earlier where a line would begin with a character that
/// must not begin one. Line breaks of the text itself are not kept.
std::string Wrap(std::string_view text, int width);
bool CanStartLine(char16_t character);

/// How a line reads that ends between two characters, from worst to best. Japanese has no spaces: a phrase
/// mostly ends in hiragana, and the next one begins with another script.
enum class LineEnd { InPhrase, AfterPhrase, AfterMark };
LineEnd LineEndBetween(char16_t last, char16_t next);

/// Whether the text is mostly Japanese.
bool IsJapaneseText(std::string_view text);

}  // namespace Plotvane::JapaneseTextWrap
