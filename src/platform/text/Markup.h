#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// How the text looks from one byte of the plain text on.
struct MarkupSpan {
  std::size_t begin = 0;
  bool bold = false;
  bool italic = false;
  std::optional<float> size;
  std::optional<Color> color;

  bool operator==(const MarkupSpan&) const = default;
};

struct MarkedText {
  std::string plain;              ///< valid UTF-8
  std::vector<MarkupSpan> spans;  ///< ordered; the first one begins at 0 when there is text

  bool operator==(const MarkedText&) const = default;
};

/// "#RRGGBB", "#RRGGBBAA" or one of the usual English names.
std::optional<Color> ParseColor(std::string_view text);

/// Reads <b>, <i>, <size=N> and <color=...> with their closing tags. Anything else in
/// angle brackets is ordinary text.
MarkedText ParseMarkup(std::string_view text);

/// The same text without any reading of tags.
MarkedText PlainMarkup(std::string_view text);

}  // namespace Plotvane
