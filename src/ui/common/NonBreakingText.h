#pragma once

#include <string>
#include <string_view>

#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/RichText.h"

namespace Plotvane::NonBreakingText {

/// The text with no-break spaces for its spaces: it then breaks at its own line feeds only.
inline std::string Apply(std::string text) {
  for (std::size_t at = 0; (at = text.find(' ', at)) != std::string::npos; at += 2)
    text.replace(at, 1, "\u00A0");
  return text;
}

/// Japanese in lines of at most that many characters, without its style tags.
inline std::string WrapJapanese(std::string_view text, int charsPerLine) {
  return Apply(JapaneseTextWrap::Wrap(RichText(text).GetPlainText(), charsPerLine));
}

}  // namespace Plotvane::NonBreakingText
