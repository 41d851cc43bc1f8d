#pragma once

#include <string>

namespace Plotvane::NonBreakingText {

/// The text with no-break spaces for its spaces: it then breaks at its own line feeds only.
inline std::string Apply(std::string text) {
  for (std::size_t at = 0; (at = text.find(' ', at)) != std::string::npos; at += 2)
    text.replace(at, 1, "\u00A0");
  return text;
}

}  // namespace Plotvane::NonBreakingText
