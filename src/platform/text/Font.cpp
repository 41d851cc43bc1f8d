#include "platform/text/Font.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <cmath>
#include <span>

#include <hb-ot.h>
#include <hb.h>

#include "base/Utf.h"
#include "platform/text/Utf8Characters.h"

namespace Plotvane {

namespace {

/// How much the outline of a bold glyph grows, as a fraction of the font size.
constexpr float BoldStrength = 1 / 22.0f;
/// Horizontal shift of an italic glyph per unit of height.
constexpr float ItalicSlant = 0.2f;

/// `ShapedGlyph::id` contains the index of the face in its upper 8 bits, and the index of the glyph in that
/// face in the lower 24 bits.
constexpr int FaceShift = 24;
constexpr std::uint32_t GlyphMask = 0xFFFFFF;

/// Converts to FreeType's unit, 1/64 pixel.
long ToFreeTypeUnits(float pixels) {
  return std::lround(pixels * 64);
}

void MakeBold(FT_Outline& outline, float fontSizeInPixels) {
  const long strength = ToFreeTypeUnits(fontSizeInPixels * BoldStrength);
  FT_Outline_EmboldenXY(&outline, strength, strength / 2);
  // The outline grew to the right and upwards: center it again.
  FT_Outline_Translate(&outline, -strength / 2, -strength / 4);
}

void MakeItalic(FT_Outline& outline) {
  constexpr FT_Fixed One = 0x10000;  // 16.16 fixed point
  const FT_Matrix slant{One, std::lround(ItalicSlant * One), 0, One};
  FT_Outline_Transform(&outline, &slant);
}

/// Loads the outline of a glyph. Returns null if the glyph has none or can't be loaded.
FT_Outline* LoadOutline(FT_Face face, std::uint32_t glyphIndex, float fontSizeInPixels) {
  constexpr FT_UInt Dpi = 72;  // makes one point equal to one pixel
  if (FT_Set_Char_Size(face, 0, ToFreeTypeUnits(fontSizeInPixels), Dpi, Dpi) != FT_Err_Ok) return nullptr;
  if (FT_Load_Glyph(face, glyphIndex, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != FT_Err_Ok) return nullptr;
  const bool hasOutline = face->glyph->format == FT_GLYPH_FORMAT_OUTLINE;
  return hasOutline ? &face->glyph->outline : nullptr;
}

/// Copies the rendered bitmap. FreeType begins with the top row, `GlyphBitmap` with the lowest.
GlyphBitmap CopyBitmap(const FT_GlyphSlotRec& slot) {
  GlyphBitmap copy;
  copy.width = static_cast<int>(slot.bitmap.width);
  copy.height = static_cast<int>(slot.bitmap.rows);
  copy.left = slot.bitmap_left;
  copy.bottom = slot.bitmap_top - copy.height;
  copy.coverage.reserve(static_cast<std::size_t>(copy.width) * slot.bitmap.rows);
  for (int row = copy.height - 1; row >= 0; --row) {
    const unsigned char* const pixels =
        slot.bitmap.buffer + static_cast<std::ptrdiff_t>(row) * slot.bitmap.pitch;
    copy.coverage.insert(copy.coverage.end(), pixels, pixels + copy.width);
  }
  return copy;
}

/// Returns a summed-area table: element (x, y) is the sum of all pixels below and to the left of that
/// position. The table has one more row and column than the bitmap.
std::vector<int> ComputeSummedAreas(const GlyphBitmap& bitmap) {
  const int stride = bitmap.width + 1;
  std::vector<int> sums(static_cast<std::size_t>(stride) * (bitmap.height + 1));
  for (int y = 0; y < bitmap.height; ++y) {
    int rowSum = 0;
    for (int x = 0; x < bitmap.width; ++x) {
      rowSum += bitmap.coverage[y * bitmap.width + x];
      sums[(y + 1) * stride + x + 1] = sums[y * stride + x + 1] + rowSum;
    }
  }
  return sums;
}

/// Applies a box blur: each pixel becomes the average of a square around it. The result is larger by `radius`
/// on each side.
GlyphBitmap Blur(const GlyphBitmap& source, int radius) {
  GlyphBitmap blurred{.width = source.width + 2 * radius,
                      .height = source.height + 2 * radius,
                      .left = source.left - radius,
                      .bottom = source.bottom - radius};
  blurred.coverage.reserve(static_cast<std::size_t>(blurred.width) * blurred.height);
  const std::vector<int> sums = ComputeSummedAreas(source);
  const int stride = source.width + 1;
  const int squareSize = 2 * radius + 1;
  for (int y = 0; y < blurred.height; ++y) {
    // `bottom`, `top`, `left` and `right` are the edges of the square, clamped to the source.
    const int bottom = std::max(0, y + 1 - squareSize), top = std::min(source.height, y + 1);
    for (int x = 0; x < blurred.width; ++x) {
      const int left = std::max(0, x + 1 - squareSize), right = std::min(source.width, x + 1);
      // The sum of all pixels in the clamped square, computed from the table's values at its four corners.
      const int sum = sums[top * stride + right] - sums[top * stride + left] - sums[bottom * stride + right] +
                      sums[bottom * stride + left];
      blurred.coverage.push_back(static_cast<std::uint8_t>(sum / (squareSize * squareSize)));
    }
  }
  return blurred;
}

/// The result of `ShapeWithHarfBuzz`, valid until its next call.
struct HarfBuzzGlyphs {
  std::span<const hb_glyph_info_t> infos;
  std::span<const hb_glyph_position_t> positions;
};

/// Converts the part of a text from `begin` to `end` to glyphs and their positions ("text shaping").
HarfBuzzGlyphs ShapeWithHarfBuzz(hb_font_t* shaper, std::string_view text, std::size_t begin,
                                 std::size_t end) {
  // Disable ligatures: their letters could neither appear one by one nor differ in color.
  static const hb_feature_t noLigatures[] = {
      {HB_TAG('l', 'i', 'g', 'a'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END},
      {HB_TAG('c', 'l', 'i', 'g'), 0, HB_FEATURE_GLOBAL_START, HB_FEATURE_GLOBAL_END}};
  thread_local const std::unique_ptr<hb_buffer_t, decltype(&hb_buffer_destroy)> buffer(hb_buffer_create(),
                                                                                       hb_buffer_destroy);
  hb_buffer_clear_contents(buffer.get());
  hb_buffer_add_utf8(buffer.get(), text.data(), static_cast<int>(text.size()), static_cast<unsigned>(begin),
                     static_cast<int>(end - begin));
  hb_buffer_guess_segment_properties(buffer.get());
  hb_buffer_set_direction(buffer.get(), HB_DIRECTION_LTR);
  hb_shape(shaper, buffer.get(), noLigatures, std::size(noLigatures));
  unsigned count = 0;
  const hb_glyph_info_t* const infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
  const hb_glyph_position_t* const positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
  return {.infos = {infos, count}, .positions = {positions, count}};
}

/// Returns a shape that covers the glyph and fades out around it.
GlyphBitmap MakeGlow(const GlyphBitmap& glyph, float fontSizeInPixels) {
  constexpr float RelativeRadius = 0.15f;
  // Compensates for the blur, which makes thin strokes faint.
  constexpr int Strength = 6;
  const int radius = std::max(1, static_cast<int>(std::lround(fontSizeInPixels * RelativeRadius)));
  GlyphBitmap glow = Blur(Blur(glyph, radius), radius);
  for (std::uint8_t& pixel : glow.coverage)
    pixel = static_cast<std::uint8_t>(std::min(255, Strength * pixel));
  return glow;
}

}  // namespace

/// A font file, opened with HarfBuzz for shaping and with FreeType for drawing.
struct Font::Face {
  hb_blob_t* file = nullptr;
  hb_font_t* shaper = nullptr;
  FT_Library library = nullptr;
  FT_Face freeTypeFace = nullptr;
  float unitsPerEm = 1000;
  float ascent = 0, descent = 0;  ///< for a font size of 1

  ~Face() {
    if (freeTypeFace) FT_Done_Face(freeTypeFace);
    if (library) FT_Done_FreeType(library);
    hb_font_destroy(shaper);
    hb_blob_destroy(file);
  }

  /// Returns false if the file isn't a scalable font.
  bool Open(const std::string& path) {
    file = hb_blob_create_from_file_or_fail(path.c_str());
    if (!file) return false;
    unsigned length = 0;
    const auto* data = reinterpret_cast<const FT_Byte*>(hb_blob_get_data(file, &length));
    if (FT_Init_FreeType(&library) != FT_Err_Ok) return false;
    const FT_Error error =
        FT_New_Memory_Face(library, data, static_cast<FT_Long>(length), /*face_index=*/0, &freeTypeFace);
    if (error != FT_Err_Ok || !FT_IS_SCALABLE(freeTypeFace)) return false;

    hb_face_t* face = hb_face_create(file, /*index=*/0);
    shaper = hb_font_create(face);
    hb_face_destroy(face);
    unitsPerEm = freeTypeFace->units_per_EM;
    hb_font_set_scale(shaper, freeTypeFace->units_per_EM, freeTypeFace->units_per_EM);
    ascent = freeTypeFace->ascender / unitsPerEm;
    descent = -freeTypeFace->descender / unitsPerEm;
    return true;
  }
};

// Opens all usable files. The first one is the main font, the others are fallback fonts.
std::shared_ptr<const Font> Font::Load(const std::vector<std::string>& files, std::string& error) {
  std::shared_ptr<Font> font(new Font);
  std::string triedPaths;
  for (const auto& path : files) {
    auto face = std::make_unique<Face>();
    if (face->Open(path)) font->faces.push_back(std::move(face));
    if (!triedPaths.empty()) triedPaths += ", ";
    triedPaths += path;
  }
  if (!font->faces.empty()) return font;
  error = "No font can be read, so no text can be shown. Install the package fonts-vlgothic. Tried: " +
          triedPaths;
  return nullptr;
}

Font::Font() = default;
Font::~Font() = default;

float Font::Ascent(float size) const {
  return faces[0]->ascent * size;
}
float Font::Descent(float size) const {
  return faces[0]->descent * size;
}

std::optional<std::size_t> Font::FindFace(char32_t character) const {
  hb_codepoint_t glyph = 0;
  for (std::size_t i = 0; i < faces.size(); ++i) {
    if (hb_font_get_nominal_glyph(faces[i]->shaper, character, &glyph)) return i;
  }
  return std::nullopt;
}

float Font::Advance(char32_t character, float size) const {
  const Face& face = *faces[FindFace(character).value_or(0)];
  hb_codepoint_t glyph = 0;
  hb_font_get_nominal_glyph(face.shaper, character, &glyph);
  return static_cast<float>(hb_font_get_glyph_h_advance(face.shaper, glyph)) * size / face.unitsPerEm;
}

// Converts a text to glyphs and their positions. Characters that the font lacks come from fallback fonts, so
// the text is split into runs. Each run uses a single face, that is, a single font file.
void Font::Shape(std::string_view text, float size, std::vector<ShapedGlyph>& glyphs) const {
  std::size_t runBegin = 0, runFace = 0;
  std::size_t characterBegin = 0;
  for (const char32_t character : ToUtf32(text)) {
    // If no face has the character, it stays in the current run.
    const std::size_t face = FindFace(character).value_or(runFace);
    if (face != runFace) {
      ShapeRun(text, runBegin, characterBegin, runFace, size, glyphs);
      runBegin = characterBegin;
      runFace = face;
    }
    characterBegin = NextCharacterStart(text, characterBegin);
  }
  ShapeRun(text, runBegin, text.size(), runFace, size, glyphs);
}

// Appends the glyphs for a part of the text that uses a single font file.
void Font::ShapeRun(std::string_view text, std::size_t begin, std::size_t end, std::size_t faceIndex,
                    float size, std::vector<ShapedGlyph>& glyphs) const {
  if (begin >= end) return;
  const Face& face = *faces[faceIndex];
  const auto [infos, positions] = ShapeWithHarfBuzz(face.shaper, text, begin, end);

  const std::uint32_t faceBits = static_cast<std::uint32_t>(faceIndex) << FaceShift;
  const float scale = size / face.unitsPerEm;
  glyphs.reserve(glyphs.size() + infos.size());
  for (std::size_t i = 0; i < infos.size(); ++i) {
    // After shaping, `codepoint` is the index of the glyph, and `cluster` the byte offset of its character.
    glyphs.push_back({.id = faceBits | infos[i].codepoint,
                      .byteOffset = infos[i].cluster,
                      .advance = static_cast<float>(positions[i].x_advance) * scale,
                      .offsetX = static_cast<float>(positions[i].x_offset) * scale,
                      .offsetY = static_cast<float>(positions[i].y_offset) * scale});
  }
}

// Draws a glyph to a new bitmap. Bold and italic glyphs are derived from the regular outline.
GlyphBitmap Font::Rasterize(std::uint32_t glyphId, const GlyphStyle& style) const {
  const FT_Face face = faces[glyphId >> FaceShift]->freeTypeFace;
  FT_Outline* const outline = LoadOutline(face, glyphId & GlyphMask, style.fontSizeInPixels);
  if (!outline) return {};
  if (style.bold) MakeBold(*outline, style.fontSizeInPixels);
  if (style.italic) MakeItalic(*outline);
  FT_Outline_Translate(outline, ToFreeTypeUnits(style.subpixelOffset), 0);

  if (FT_Render_Glyph(face->glyph, FT_RENDER_MODE_NORMAL) != FT_Err_Ok) return {};
  GlyphBitmap bitmap = CopyBitmap(*face->glyph);
  const bool isEmpty = bitmap.width == 0;  // true for a space, for example
  if (style.glow && !isEmpty) return MakeGlow(bitmap, style.fontSizeInPixels);
  return bitmap;
}

}  // namespace Plotvane
