#pragma once

#include <string>

#include "platform/text/JapaneseTextWrap.h"

namespace Plotvane::NonBreakingText {

/// Replaces spaces with no-break spaces, so that the text only breaks at explicit line feeds.
inline std::string Apply(const std::string& text) {
  std::string result;
  for (const char character : text) {
    if (character == ' ') {
      result += "\u00A0";
    } else {
      result += character;
    }
  }
  return result;
}

/// Breaks a Japanese text into lines of at most `charsPerLine` characters and removes its style tags. Other
/// texts are returned unchanged.
inline std::string WrapJapanese(const std::string& text, int charsPerLine) {
  const auto lines = JapaneseTextWrap::WrapJapanese(text, charsPerLine);
  return lines ? Apply(*lines) : text;
}

}  // namespace Plotvane::NonBreakingText
