#include "platform/ui/ElementPainter.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Ui {

namespace {

/// The batch is drawn when it has more vertices than this, as indices have only 16 bits.
constexpr std::size_t MaxVertices = 60'000;
// Boxes and texts up to these sizes use the general material, so that they can share a draw call. A faster
// material only pays off for larger ones.
constexpr float MaxPixelsOfSmallBox = 40'000;
constexpr std::size_t MaxGlyphsOfShortText = 50;

// Fill modes of the "UI" shader. By default, it fills a shape with the texture.
constexpr float FillWithGlyph = 1;
constexpr float FillWithColor = 2;

void SetFillMode(Vertex& vertex, float fillMode) {
  vertex.extra2.w = fillMode;
}

float ClampedAlpha(const Color& color) {
  return std::min(color.a, 1.0f);
}

Color MultiplyAlpha(Color color, float factor) {
  color.a = ClampedAlpha(color) * factor;
  return color;
}

/// Returns the color of the glyphs in a span. A color in the markup replaces the text's color, but is
/// multiplied by the text's opacity.
Color GlyphColor(const MarkupSpan& span, const Color& textColor) {
  return span.color ? MultiplyAlpha(*span.color, ClampedAlpha(textColor)) : textColor;
}

/// Makes the glow as translucent as its glyph.
Color GlowColor(const Color& glow, const Color& glyphColor) {
  return MultiplyAlpha(glow, ClampedAlpha(glyphColor));
}

struct AlignedPosition {
  Vec2 pixel;
  /// How far to the right of `pixel` the glyph is drawn, as a fraction of a pixel. Without this offset, the
  /// letter spacing would be uneven.
  float subpixelOffset = 0;
};

/// Rounds the position of a glyph. `stepsPerPixel`: the number of possible subpixel offsets.
AlignedPosition AlignToPixels(Vec2 position, float stepsPerPixel) {
  const float x = std::round(position.x * stepsPerPixel) / stepsPerPixel;
  const float pixelX = std::floor(x);
  return {.pixel = {pixelX, std::round(position.y)}, .subpixelOffset = x - pixelX};
}

/// Returns the area of a box's shadow. It extends beyond the box by `size` on all sides, and is shifted down
/// a little.
Rect ShadowArea(const Rect& box, float size) {
  constexpr float RelativeShift = 0.35f;
  return {box.x - size, box.y - size * (1 + RelativeShift), box.width + 2 * size, box.height + 2 * size};
}

}  // namespace

ElementMaterials::ElementMaterials(Graphics& graphics, const GlyphAtlas* atlas)
    : general(graphics.FindShader("UI")) {
  if (atlas) general.Set("_AtlasTex", atlas->GetTexture());
  surface = rectangle = glyphs = general;
  surface.SetKeyword("SURFACE");
  rectangle.SetKeyword("RECTANGLE");
  glyphs.SetKeyword("GLYPHS");
}

ElementPainter::ElementPainter(Painter& painter, const ElementMaterials& materials, GlyphAtlas* atlas,
                               const Affine& toPixels, const Rect& visibleArea)
    : painter(painter),
      materials(materials),
      atlas(atlas),
      toPixels(toPixels),
      pixelsPerUnit(toPixels.a),
      visibleAreas{visibleArea},
      material(&materials.general) {}

ElementPainter::~ElementPainter() {
  SubmitBatch();
}

ElementPainter::TransformScope::TransformScope(ElementPainter& painter, const Affine& transform,
                                               float opacity)
    : painter(painter), previousToPixels(painter.toPixels), previousOpacity(painter.opacity) {
  painter.toPixels = painter.toPixels * transform;
  painter.opacity *= opacity;
}

ElementPainter::TransformScope::~TransformScope() {
  painter.toPixels = previousToPixels;
  painter.opacity = previousOpacity;
}

void ElementPainter::PushClip(const Rect& area) {
  SubmitBatch();
  painter.PushClip(toPixels, area);
  visibleAreas.push_back(visibleAreas.back().Intersect(toPixels.TransformedBounds(area)));
}

void ElementPainter::PopClip() {
  SubmitBatch();
  painter.PopClip();
  visibleAreas.pop_back();
}

void ElementPainter::SubmitBatch() {
  if (!mesh.indices.empty()) painter.Draw(*material, texture, {}, mesh);
  mesh.vertices.clear();
  mesh.indices.clear();
}

void ElementPainter::SelectMaterial(const Material& newMaterial) {
  if (material != &newMaterial || mesh.vertices.size() > MaxVertices) SubmitBatch();
  material = &newMaterial;
}

// --- Drawing boxes and images

// Draws the shadow, the fill and the border of an element, from back to front.
void ElementPainter::DrawBackground(const Background& background, const Rect& area) {
  if (background.shadow > 0) {
    const Color shadowColor{0, 0, 0, 0.45f};
    const BoxShape shape{.radius = background.radius + background.shadow, .softness = 2 * background.shadow};
    DrawShape(ShadowArea(area, background.shadow), shape, shadowColor, shadowColor);
  }
  const Color bottomFill = background.bottomFill.value_or(background.fill);
  if (background.fill.a > 0 || bottomFill.a > 0)
    DrawShape(area, {.radius = background.radius}, background.fill, bottomFill);
  if (background.borderWidth > 0 && background.border.a > 0)
    DrawBoxOutline(area, background.border, background.radius, background.borderWidth);
}

void ElementPainter::FillBox(const Rect& area, const Color& color, float cornerRadius) {
  DrawShape(area, {.radius = cornerRadius}, color, color);
}

void ElementPainter::DrawBoxOutline(const Rect& area, const Color& color, float cornerRadius,
                                    float lineWidth) {
  DrawShape(area, {.radius = cornerRadius, .border = lineWidth}, color, color);
}

void ElementPainter::DrawTexture(const TexturePtr& newTexture, const Rect& area, const Rect& uv,
                                 float cornerRadius, const Color& color) {
  // Without a texture, the batch contains only colored boxes and glyphs. These can share a draw call with any
  // image.
  if (texture && texture != newTexture) SubmitBatch();
  texture = newTexture;
  SelectMaterial(materials.general);
  AddTransformedBox(area, {.radius = cornerRadius}, uv, color);
}

void ElementPainter::DrawShape(const Rect& area, const BoxShape& shape, const Color& topColor,
                               const Color& bottomColor) {
  SelectMaterial(MaterialForBox(area, shape));
  const std::span<Vertex> vertices = AddTransformedBox(area, shape, /*uv=*/{}, topColor);
  // The first two vertices are the lower corners.
  vertices[0].color = vertices[1].color = MultiplyAlpha(bottomColor, opacity);
  for (Vertex& vertex : vertices) SetFillMode(vertex, FillWithColor);
}

std::span<Vertex> ElementPainter::AddTransformedBox(const Rect& area, const BoxShape& shape, const Rect& uv,
                                                    const Color& color) {
  AddBox(mesh, area, shape, uv, MultiplyAlpha(color, opacity));
  const std::span<Vertex> vertices = LastQuad();
  for (Vertex& vertex : vertices) vertex.position = toPixels.Apply(vertex.position);
  return vertices;
}

// Returns the material for a box without a texture: a faster one than `general` if the box is large.
const Material& ElementPainter::MaterialForBox(const Rect& area, const BoxShape& shape) const {
  const float pixelCount = area.width * area.height * pixelsPerUnit * pixelsPerUnit;
  if (pixelCount <= MaxPixelsOfSmallBox) return materials.general;
  const bool isPlainRectangle = shape.radius <= 0 && shape.border <= 0 && shape.softness <= 0;
  return isPlainRectangle ? materials.rectangle : materials.surface;
}

// --- Drawing texts

// Draws text. If `glow` isn't transparent, each letter has a soft glow of that color.
void ElementPainter::DrawText(const TextLayout& layout, const MarkedText& text, Vec2 origin,
                              const Color& color, bool bold, const Color& glow) {
  if (!atlas) return;
  // Long text uses a faster shader variant. Short text shares a draw call with other elements.
  const bool isLong = layout.glyphs.size() > MaxGlyphsOfShortText;
  const Material& textMaterial = isLong ? materials.glyphs : materials.general;
  const TextToDraw textToDraw{layout, text, origin, color, bold, glow, textMaterial};
  // Draw the glow of all letters first. Otherwise, the glow of each letter would cover part of the previous
  // one.
  if (glow.a > 0) DrawTextGlow(textToDraw);
  DrawGlyphs(textToDraw, /*asGlow=*/false);
}

void ElementPainter::DrawTextGlow(const TextToDraw& text) {
  DrawGlyphs(text, /*asGlow=*/true);
  // Start a new draw call for the letters. If the glow and the letters shared a draw call, `FramePainter`
  // would redraw all letters whenever a new one appears.
  SubmitBatch();
  painter.Submit();
}

// Draws the glyphs of a text, or only their glow.
void ElementPainter::DrawGlyphs(const TextToDraw& text, bool asGlow) {
  const std::vector<MarkupSpan>& spans = text.markedText.spans;
  auto span = spans.begin();
  for (const TextLayout::Glyph& glyph : text.layout.glyphs) {
    // Go to the span that contains the glyph. All characters of a span have the same style.
    while (span + 1 != spans.end() && (span + 1)->begin <= glyph.byteOffset) ++span;
    DrawGlyph(text, glyph, *span, asGlow);
  }
}

// Draws a glyph of a text, or only its glow. `span`: the part of the text that contains the glyph.
void ElementPainter::DrawGlyph(const TextToDraw& text, const TextLayout::Glyph& glyph, const MarkupSpan& span,
                               bool asGlow) {
  const Color glyphColor = GlyphColor(span, text.color);
  const Vec2 origin = toPixels.Apply({text.origin.x + glyph.x, text.origin.y + glyph.y});
  const float fontSizeInPixels = glyph.size * pixelsPerUnit;
  const bool isVisible = glyphColor.a > 0 && IsLineVisible(origin.y, fontSizeInPixels);
  if (!isVisible) return;

  const GlyphStyle style{.fontSizeInPixels = fontSizeInPixels,
                         .bold = text.bold || span.bold,
                         .italic = span.italic,
                         .glow = asGlow};
  const Color color = MultiplyAlpha(asGlow ? GlowColor(text.glow, glyphColor) : glyphColor, opacity);
  if (IsScaledOrRotated()) {
    DrawTransformedGlyph(glyph.id, style, origin, color, text.material);
  } else {
    DrawAlignedGlyph(glyph.id, style, origin, color, text.material);
  }
}

bool ElementPainter::IsLineVisible(float baseline, float fontSizeInPixels) const {
  // An upper bound for the ascent and descent of any glyph.
  const float maxHeight = 2 * fontSizeInPixels;
  const Rect& visibleArea = visibleAreas.back();
  return baseline >= visibleArea.y - maxHeight && baseline <= visibleArea.Top() + maxHeight;
}

bool ElementPainter::IsScaledOrRotated() const {
  return toPixels.a != pixelsPerUnit || toPixels.d != pixelsPerUnit || toPixels.b != 0 || toPixels.c != 0;
}

// Draws a glyph of a text that isn't scaled or rotated. Its image is aligned to the pixels, which keeps it
// sharp.
void ElementPainter::DrawAlignedGlyph(std::uint32_t glyphId, GlyphStyle style, Vec2 origin,
                                      const Color& color, const Material& textMaterial) {
  // The atlas contains each glyph at up to four subpixel offsets. The glow is too soft to need this.
  const float stepsPerPixel = style.glow ? 1 : 4;
  const AlignedPosition aligned = AlignToPixels(origin, stepsPerPixel);
  style.subpixelOffset = aligned.subpixelOffset;
  for (Vertex& vertex : AddGlyphImage(glyphId, style, color, textMaterial))
    vertex.position = aligned.pixel + vertex.position;
}

// Draws a glyph of a text that is scaled or rotated: transforms the image of the unscaled glyph.
void ElementPainter::DrawTransformedGlyph(std::uint32_t glyphId, const GlyphStyle& style, Vec2 origin,
                                          const Color& color, const Material& textMaterial) {
  for (Vertex& vertex : AddGlyphImage(glyphId, style, color, textMaterial))
    vertex.position = origin + TransformOffset(vertex.position);
}

// Adds the image of a glyph to the batch, and returns its vertices. Their positions are relative to the
// glyph's origin, in pixels. Returns nothing for glyphs without an image, such as spaces.
std::span<Vertex> ElementPainter::AddGlyphImage(std::uint32_t glyphId, const GlyphStyle& style,
                                                const Color& color, const Material& textMaterial) {
  const GlyphAtlas::Entry* const entry = FindGlyph(glyphId, style);
  if (!entry || entry->width <= 0) return {};
  SelectMaterial(textMaterial);
  AddQuad(mesh, {entry->left, entry->bottom, entry->width, entry->height}, entry->uv, color);
  const std::span<Vertex> vertices = LastQuad();
  for (Vertex& vertex : vertices) SetFillMode(vertex, FillWithGlyph);
  return vertices;
}

/// Applies the rotation and scale of the current element to an offset in pixels.
Vec2 ElementPainter::TransformOffset(Vec2 offset) const {
  const float unitsPerPixel = 1 / pixelsPerUnit;
  return {(toPixels.a * offset.x + toPixels.c * offset.y) * unitsPerPixel,
          (toPixels.b * offset.x + toPixels.d * offset.y) * unitsPerPixel};
}

const GlyphAtlas::Entry* ElementPainter::FindGlyph(std::uint32_t glyphId, const GlyphStyle& style) {
  if (const GlyphAtlas::Entry* const entry = atlas->Find(glyphId, style)) return entry;
  // The atlas is full. Draw everything that uses its glyphs before clearing it.
  SubmitBatch();
  painter.Flush();
  atlas->Clear();
  return atlas->Find(glyphId, style);
}

}  // namespace Plotvane::Ui
