#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// A part of a text that has a single style. The span ends where the next one begins.
struct MarkupSpan {
  std::size_t begin = 0;  ///< byte offset in the plain text
  bool bold = false;
  bool italic = false;
  std::optional<float> size;
  std::optional<Color> color;

  bool operator==(const MarkupSpan&) const = default;
};

/// A text whose style tags have been converted to spans.
struct MarkedText {
  std::string plain;  ///< valid UTF-8
  /// The spans cover the whole text in order, so the first one begins at 0.
  std::vector<MarkupSpan> spans;

  bool operator==(const MarkedText&) const = default;
};

/// Parses "#RRGGBB", "#RRGGBBAA" or a color name such as "red".
std::optional<Color> ParseColor(std::string_view text);

/// Parses the tags <b>, <i>, <size=N> and <color=...> and their closing tags. Other tags remain in the text.
MarkedText ParseMarkup(std::string_view text);

/// Returns the text in a single span. Tags remain in the text.
MarkedText MakeUnstyledText(std::string_view text);

}  // namespace Plotvane
