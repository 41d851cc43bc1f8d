#pragma once

#include <string>

#include "platform/text/JapaneseTextWrap.h"

namespace Plotvane::NonBreakingText {

/// The text with no-break spaces for its spaces: it then breaks at its own line feeds only.
inline std::string Apply(std::string text) {
  for (std::size_t at = 0; (at = text.find(' ', at)) != std::string::npos; at += 2)
    text.replace(at, 1, "\u00A0");
  return text;
}

/// Japanese in lines of at most that many characters, without its style tags. Other texts stay as they are.
inline std::string WrapJapanese(const std::string& text, int charsPerLine) {
  const auto lines = JapaneseTextWrap::WrapJapanese(text, charsPerLine);
  return lines ? Apply(*lines) : text;
}

}  // namespace Plotvane::NonBreakingText
