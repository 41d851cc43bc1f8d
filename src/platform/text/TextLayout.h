#pragma once

#include <cstdint>
#include <vector>

#include "platform/text/Font.h"
#include "platform/text/Markup.h"

namespace Plotvane {

enum class TextAlign { Left, Center, Right };

struct TextStyle {
  float size = 32;
  float lineSpacing = 1.35f;  ///< distance between two baselines, as a multiple of the font size
  TextAlign align = TextAlign::Left;
  float maxWidth = 0;  ///< lines are wrapped at this width; 0 = no wrapping
  /// Makes the lines of a paragraph about equally long, so that the last one isn't a single word. The number
  /// of lines stays the same.
  bool balanced = false;
};

/// The positions of all glyphs of a text. The origin is the upper left corner of the first line. The y axis
/// points up, so all lines have negative coordinates.
///
/// The layout doesn't depend on colors, bold and italic: it stays valid while a text appears or fades.
struct TextLayout {
  struct Glyph {
    std::uint32_t id = 0;          ///< for `Font::Rasterize`
    std::uint32_t byteOffset = 0;  ///< of its character in the plain text
    float x = 0;                   ///< pen position on the baseline
    float y = 0;
    float size = 0;
  };
  struct Line {
    std::size_t firstGlyph = 0;
    std::size_t glyphCount = 0;
    float left = 0;
    float width = 0;  ///< without trailing spaces
    float end = 0;    ///< right edge, with trailing spaces
  };

  std::vector<Glyph> glyphs;
  std::vector<Line> lines;
  float width = 0;
  float height = 0;
};

TextLayout LayOutText(const Font& font, const MarkedText& text, const TextStyle& style);

/// Aligns the lines of a layout within an area of this width.
void AlignText(TextLayout& layout, TextAlign align, float width);

/// Returns the width of the widest line without wrapping.
float MeasureTextWidth(const Font& font, const MarkedText& text, float size);

/// Returns the largest integer font size from `minSize` to `maxSize` at which the text fits into the given
/// width and height, or `minSize` if none fits. Lines are wrapped at `width` if `style.maxWidth` isn't 0.
float BestFitSize(const Font& font, const MarkedText& text, TextStyle style, float width, float height,
                  float minSize, float maxSize);

/// Returns the x coordinate of a caret at this position in the plain text.
float CaretX(const TextLayout& layout, std::size_t byteOffset);
/// Returns the caret position that is nearest to `x` in a text of one line, or `npos` for the end of the
/// text.
std::size_t FindCaretByteOffset(const TextLayout& layout, float x);

}  // namespace Plotvane
