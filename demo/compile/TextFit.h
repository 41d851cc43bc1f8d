#pragma once

#include <string>
#include <vector>

#include "platform/text/Font.h"

namespace Plotvane::Compile {

/// How many lines a text has in the game's text box, and how many of them players see without scrolling.
struct TextFit {
  int lines = 0;
  int visibleLines = 0;
};

struct TextFitSettings {
  const Font& font;
  bool isLandscape = false;
  /// Whether the game runs in Japanese, in which the text has shorter and higher lines.
  bool isJapanese = false;
};

/// Estimates the numbers for a screen with the sides 16:9. Longer screens show more. `options` are the texts
/// of the options above the text box, which take space away from it.
TextFit EstimateTextFit(const std::string& text, const std::vector<std::string>& options,
                        const TextFitSettings& settings);

}  // namespace Plotvane::Compile
