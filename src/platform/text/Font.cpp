#include "platform/text/Font.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <cmath>

#include <hb-ot.h>
#include <hb.h>

#include "base/Utf.h"

namespace Plotvane {

namespace {

// Part of the size by which a bold outline grows.
constexpr float BoldStrength = 1 / 22.0f;
constexpr float ItalicSlant = 0.2f;

// A glyph's number has 16 bits; above them stands the face that it comes from.
constexpr int FaceShift = 24;
constexpr std::uint32_t GlyphMask = 0xFFFFFF;

}  // namespace

struct Font::Face {
  hb_blob_t* file = nullptr;
  hb_font_t* shaper = nullptr;
  FT_Library library = nullptr;
  FT_Face outlines = nullptr;
  float unitsPerEm = 1000;
  float ascent = 0, descent = 0;

  ~Face() {
    if (outlines) FT_Done_Face(outlines);
    if (library) FT_Done_FreeType(library);
    hb_font_destroy(shaper);
    hb_blob_destroy(file);
  }

  bool Open(const std::string& path) {
    file = hb_blob_create_from_file_or_fail(path.c_str());
    if (!file) return false;
    unsigned length = 0;
    const char* data = hb_blob_get_data(file, &length);
    if (FT_Init_FreeType(&library) ||
        FT_New_Memory_Face(library, reinterpret_cast<const FT_Byte*>(data), static_cast<FT_Long>(length), 0,
                           &outlines) ||
        !FT_IS_SCALABLE(outlines)) {
      return false;
    }
    hb_face_t* face = hb_face_create(file, 0);
    shaper = hb_font_create(face);
    hb_face_destroy(face);
    unitsPerEm = outlines->units_per_EM;
    hb_font_set_scale(shaper, outlines->units_per_EM, outlines->units_per_EM);
    ascent = outlines->ascender / unitsPerEm;
    descent = -outlines->descender / unitsPerEm;
    return true;
  }
};

std::shared_ptr<const Font> Font::Load(const std::vector<std::string>& files, std::string& error) {
  std::shared_ptr<Font> font(new Font);
  std::string tried;
  for (const auto& path : files) {
    auto face = std::make_unique<Face>();
    if (face->Open(path)) font->faces.push_back(std::move(face));
    tried += (tried.empty() ? "" : ", ") + path;
  }
  if (!font->faces.empty()) return font;
  error = "No font can be read, so no text can be shown. Install the package fonts-vlgothic. Tried: " + tried;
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

std::size_t Font::FaceFor(char32_t character, std::size_t otherwise) const {
  hb_codepoint_t glyph = 0;
  for (std::size_t i = 0; i < faces.size(); ++i) {
    if (hb_font_get_nominal_glyph(faces[i]->shaper, character, &glyph)) return i;
  }
  return otherwise;
}

float Font::Advance(char32_t character, float size) const {
  const Face& face = *faces[FaceFor(character, 0)];
  hb_codepoint_t glyph = 0;
  hb_font_get_nominal_glyph(face.shaper, character, &glyph);
  return static_cast<float>(hb_font_get_glyph_h_advance(face.shaper, glyph)) * size / face.unitsPerEm;
}

void Font::Shape(std::string_view text, float size, std::vector<ShapedGlyph>& glyphs) const {
  std::size_t begin = 0, byte = 0, present = 0;
  for (const char32_t character : ToUtf32(text)) {
    const std::size_t face = FaceFor(character, present);
    if (face != present && byte > begin) {
      ShapePiece(text, begin, byte, present, size, glyphs);
      begin = byte;
    }
    present = face;
    ++byte;
    while (byte < text.size() && (text[byte] & 0xC0) == 0x80) ++byte;
  }
  ShapePiece(text, begin, text.size(), present, size, glyphs);
}

void Font::ShapePiece(std::string_view text, std::size_t begin, std::size_t end, std::size_t faceIndex,
                      float size, std::vector<ShapedGlyph>& glyphs) const {
  if (begin >= end) return;
  const Face& face = *faces[faceIndex];
  // Letters that melt into one glyph could not be typed out or coloured one by one.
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
  hb_shape(face.shaper, buffer.get(), noLigatures, 2);

  unsigned count = 0;
  const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer.get(), &count);
  const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer.get(), &count);
  const float scale = size / face.unitsPerEm;
  glyphs.reserve(glyphs.size() + count);
  for (unsigned i = 0; i < count; ++i) {
    glyphs.push_back({infos[i].codepoint | static_cast<std::uint32_t>(faceIndex) << FaceShift,
                      infos[i].cluster, static_cast<float>(places[i].x_advance) * scale,
                      static_cast<float>(places[i].x_offset) * scale,
                      static_cast<float>(places[i].y_offset) * scale});
  }
}

GlyphBitmap Font::Draw(std::uint32_t glyph, const GlyphStyle& look) const {
  GlyphBitmap bitmap;
  const FT_Face outlines = faces[glyph >> FaceShift]->outlines;
  if (FT_Set_Char_Size(outlines, 0, std::lround(look.pixelSize * 64), 72, 72) ||
      FT_Load_Glyph(outlines, glyph & GlyphMask, FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) ||
      outlines->glyph->format != FT_GLYPH_FORMAT_OUTLINE) {
    return bitmap;
  }
  FT_Outline& outline = outlines->glyph->outline;
  if (look.bold) {
    const auto strength = std::lround(look.pixelSize * BoldStrength * 64);
    FT_Outline_EmboldenXY(&outline, strength, strength / 2);
    FT_Outline_Translate(&outline, -strength / 2, -strength / 4);
  }
  if (look.italic) {
    const FT_Matrix slant{0x10000, std::lround(ItalicSlant * 0x10000), 0, 0x10000};
    FT_Outline_Transform(&outline, &slant);
  }
  FT_Outline_Translate(&outline, std::lround(look.shiftX * 64), 0);
  if (FT_Render_Glyph(outlines->glyph, FT_RENDER_MODE_NORMAL)) return bitmap;

  const FT_Bitmap& drawn = outlines->glyph->bitmap;
  bitmap.width = static_cast<int>(drawn.width);
  bitmap.height = static_cast<int>(drawn.rows);
  bitmap.left = outlines->glyph->bitmap_left;
  bitmap.bottom = outlines->glyph->bitmap_top - bitmap.height;
  bitmap.coverage.reserve(static_cast<std::size_t>(bitmap.width) * drawn.rows);
  for (int row = bitmap.height - 1; row >= 0; --row) {
    const unsigned char* line = drawn.buffer + static_cast<std::ptrdiff_t>(row) * drawn.pitch;
    bitmap.coverage.insert(bitmap.coverage.end(), line, line + bitmap.width);
  }
  return bitmap;
}

}  // namespace Plotvane
