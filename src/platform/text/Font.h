#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// A glyph and its position, as returned by text shaping. Lengths are in the same unit as the font size. The
/// y axis points up.
struct ShapedGlyph {
  std::uint32_t id = 0;          ///< for `Font::Rasterize`
  std::uint32_t byteOffset = 0;  ///< of its character in the shaped text
  float advance = 0;             ///< distance to the next glyph
  float offsetX = 0;
  float offsetY = 0;
};

struct GlyphBitmap {
  int width = 0;
  int height = 0;
  int left = 0;    ///< distance from the pen position to the first column
  int bottom = 0;  ///< distance from the baseline up to the lowest row
  /// Opacity of each pixel, beginning with the lowest row.
  std::vector<std::uint8_t> coverage;
};

/// How a glyph is drawn. Bold and italic glyphs are derived from the regular outline and keep its advance
/// width, so that changing the style doesn't move the text.
struct GlyphStyle {
  float fontSizeInPixels = 16;
  bool bold = false;
  bool italic = false;
  bool glow = false;         ///< draws a soft glow around the glyph instead of the glyph itself
  float subpixelOffset = 0;  ///< moves the outline to the right by a fraction of a pixel
};

/// A font with fallback fonts for the characters that it lacks. All measurements are proportional to the font
/// size, so a text layout is valid for any pixel density.
class Font {
 public:
  /// Loads all usable files. The first one is the main font, the others are fallback fonts. Returns null if
  /// no file can be used; `error` then lists the files.
  static std::shared_ptr<const Font> Load(const std::vector<std::string>& files, std::string& error);

  ~Font();
  Font(const Font&) = delete;
  Font& operator=(const Font&) = delete;

  float Ascent(float size) const;
  float Descent(float size) const;
  float Advance(char32_t character, float size) const;
  /// Whether the font or a fallback font has the character. Missing characters are drawn as empty boxes.
  bool Has(char32_t character) const { return FindFace(character).has_value(); }

  /// Appends the glyphs for a single line of UTF-8 text.
  void Shape(std::string_view text, float size, std::vector<ShapedGlyph>& glyphs) const;
  /// Returns an empty bitmap for glyphs without an outline, such as spaces.
  GlyphBitmap Rasterize(std::uint32_t glyphId, const GlyphStyle& style) const;

 private:
  struct Face;
  Font();
  /// Returns the index of the first face that has the character.
  std::optional<std::size_t> FindFace(char32_t character) const;
  /// Appends the glyphs for the part of the text from `begin` to `end`, using a single face.
  void ShapeRun(std::string_view text, std::size_t begin, std::size_t end, std::size_t faceIndex, float size,
                std::vector<ShapedGlyph>& glyphs) const;

  /// One per font file.
  std::vector<std::unique_ptr<Face>> faces;
};

}  // namespace Plotvane
