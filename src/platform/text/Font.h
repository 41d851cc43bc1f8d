#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// A glyph as the shaper placed it, in the units of the asked size; y goes up.
struct ShapedGlyph {
  std::uint32_t glyph = 0;  ///< for `Font::Draw`
  std::uint32_t byte = 0;   ///< first byte of its character in the shaped text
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

/// How a glyph is drawn. Bold and italic are derived from the regular outline and keep its advance width, so
/// that a change of emphasis doesn't move the text.
struct GlyphStyle {
  float pixelSize = 16;
  bool bold = false;
  bool italic = false;
  float shiftX = 0;  ///< part of a pixel by which the outline is moved to the right
};

/// A typeface, with others that lend the characters it lacks. Its measures grow linearly with the size, so a
/// layout holds at any pixel density.
class Font {
 public:
  /// The first file that is a usable font, and those behind it that can help out. Null when there is none,
  /// and a message that names the files.
  static std::shared_ptr<const Font> Load(const std::vector<std::string>& files, std::string& error);

  ~Font();
  Font(const Font&) = delete;
  Font& operator=(const Font&) = delete;

  float Ascent(float size) const;
  float Descent(float size) const;
  float Advance(char32_t character, float size) const;
  /// Whether any of the files has the character; an empty box stands for the others.
  bool Has(char32_t character) const { return FaceFor(character, faces.size()) < faces.size(); }

  /// Appends the glyphs of one line of UTF-8 text.
  void Shape(std::string_view text, float size, std::vector<ShapedGlyph>& glyphs) const;
  GlyphBitmap Draw(std::uint32_t glyph, const GlyphStyle& look) const;

 private:
  struct Face;
  Font();
  /// The index of the first face that has the character; `otherwise` when none has it.
  std::size_t FaceFor(char32_t character, std::size_t otherwise) const;
  void ShapePiece(std::string_view text, std::size_t begin, std::size_t end, std::size_t face, float size,
                  std::vector<ShapedGlyph>& glyphs) const;

  std::vector<std::unique_ptr<Face>> faces;
};

}  // namespace Plotvane
