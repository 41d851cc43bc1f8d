#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// A glyph as the shaper placed it, in the units of the asked size; y goes up.
struct ShapedGlyph {
  std::uint32_t glyph = 0;
  std::uint32_t byte = 0;  ///< first byte of its character in the shaped text
  float advance = 0;
  float offsetX = 0;
  float offsetY = 0;
};

/// Coverage of one drawn glyph, row 0 at the bottom.
struct GlyphBitmap {
  int width = 0;
  int height = 0;
  int left = 0;    ///< from the pen to the first column
  int bottom = 0;  ///< from the base line up to row 0
  std::vector<std::uint8_t> coverage;
};

/// Bold and italic are drawn from the one outline and keep the advances of the plain letters, so
/// that a word keeps its place when only its emphasis changes.
struct GlyphLook {
  float pixelSize = 16;
  bool bold = false;
  bool italic = false;
  float shiftX = 0;  ///< part of a pixel by which the outline is moved to the right
};

/// One typeface. Its measures grow linearly with the size, so a layout holds at any pixel density.
class Font {
 public:
  /// Opens the first file that is a usable font. None: null, and a message that names the files.
  static std::shared_ptr<const Font> Load(const std::vector<std::string>& files, std::string& error);

  ~Font();
  Font(const Font&) = delete;
  Font& operator=(const Font&) = delete;

  float Ascent(float size) const;
  float Descent(float size) const;
  float Advance(char32_t character, float size) const;
  bool Has(char32_t character) const;

  /// Appends the glyphs of one line of UTF-8 text.
  void Shape(std::string_view text, float size, std::vector<ShapedGlyph>& glyphs) const;
  GlyphBitmap Draw(std::uint32_t glyph, const GlyphLook& look) const;

 private:
  struct Face;
  explicit Font(std::unique_ptr<Face> face);
  std::unique_ptr<Face> face;
};

}  // namespace Plotvane
