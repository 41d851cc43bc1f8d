#pragma once

#include <cstdint>
#include <vector>

#include "platform/text/Font.h"
#include "platform/text/Markup.h"

namespace Plotvane {

enum class TextAlign { Left, Center, Right };

struct TextStyle {
  float size = 32;
  float lineSpacing = 1.35f;  ///< distance of two base lines, in sizes
  TextAlign align = TextAlign::Left;
  float maxWidth = 0;  ///< lines break at this width; 0 = only at line feeds
  /// Lines of a paragraph become about equally long, so that no word is left alone; they stay as many.
  bool balanced = false;
};

/// Where every glyph of a text stands, from the upper left corner of its first line on: x goes right,
/// y up, so all lines lie below 0.
/// Colours, bold and italic are no part of it: a text that types out or fades keeps its layout.
struct TextLayout {
  struct Glyph {
    std::uint32_t glyph = 0;
    std::uint32_t byte = 0;  ///< of its character in the plain text
    float x = 0;             ///< pen on the base line
    float y = 0;
    float size = 0;
  };
  struct Line {
    std::size_t firstGlyph = 0;
    std::size_t glyphCount = 0;
    float left = 0;
    float width = 0;  ///< without the spaces at its end
    float end = 0;    ///< behind the spaces at its end
  };

  std::vector<Glyph> glyphs;
  std::vector<Line> lines;
  float width = 0;
  float height = 0;
};

TextLayout LayOutText(const Font& font, const MarkedText& text, const TextStyle& style);

/// Moves the lines of a finished layout to their places within another width.
void AlignText(TextLayout& layout, TextAlign align, float width);

/// Width of the widest line when only line feeds break.
float MeasureTextWidth(const Font& font, const MarkedText& text, float size);

/// The largest whole size between the two at which the text fits into width and height; the smallest
/// one when none fits. Lines break at the width when the style has a maximum width, whatever that is.
float BestFitSize(const Font& font, const MarkedText& text, TextStyle style, float width, float height,
                  float smallest, float largest);

/// Where a caret in front of the given byte stands, from the left edge of its line, and the byte nearest to a
/// place.
float CaretX(const TextLayout& layout, std::size_t byte);
std::size_t ByteAt(const TextLayout& layout, float x);

}  // namespace Plotvane
