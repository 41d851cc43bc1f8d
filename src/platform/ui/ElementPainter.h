#pragma once

#include <span>
#include <vector>

#include "platform/graphics/Painter.h"
#include "platform/text/GlyphAtlas.h"
#include "platform/text/TextLayout.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Variants of the "UI" shader. `general` can draw everything. The others are specialized and cheaper per
/// pixel, which matters for large areas on devices without a GPU.
struct ElementMaterials {
  ElementMaterials(Graphics& graphics, const GlyphAtlas* atlas);

  Material general;
  /// For boxes without a texture. Supports rounded corners, borders and soft edges.
  Material surface;
  /// For plain boxes: no texture, no rounded corners, no border, no soft edge.
  Material rectangle;
  Material glyphs;
};

/// Draws the parts of elements: boxes, images and texts. Batches them into one mesh, so that a whole screen
/// needs only a few draw calls.
class ElementPainter {
 public:
  /// `toPixels`: the transform from canvas units to the pixels of the painter's target. `visibleArea`: the
  /// area to draw, in pixels. If `atlas` is null, texts aren't drawn.
  ElementPainter(Painter& painter, const ElementMaterials& materials, GlyphAtlas* atlas,
                 const Affine& toPixels, const Rect& visibleArea);
  ~ElementPainter();
  ElementPainter(const ElementPainter&) = delete;
  ElementPainter& operator=(const ElementPainter&) = delete;

  /// Applies a transform and an opacity to everything that is drawn while the object exists.
  class TransformScope {
   public:
    ~TransformScope();
    TransformScope(const TransformScope&) = delete;
    TransformScope& operator=(const TransformScope&) = delete;

   private:
    friend class ElementPainter;
    TransformScope(ElementPainter& painter, const Affine& transform, float opacity);
    ElementPainter& painter;
    Affine previousToPixels;
    float previousOpacity;
  };
  [[nodiscard]] TransformScope ScopedTransform(const Affine& transform, float opacity) {
    return {*this, transform, opacity};
  }

  void DrawBackground(const Background& background, const Rect& area);
  void FillBox(const Rect& area, const Color& color, float cornerRadius = 0);
  void DrawBoxOutline(const Rect& area, const Color& color, float cornerRadius, float lineWidth);
  void DrawTexture(const TexturePtr& texture, const Rect& area, const Rect& uv, float cornerRadius,
                   const Color& color);
  /// `origin`: the upper left corner of the first line. Colors in the markup replace `color`, but their alpha
  /// is multiplied by that of `color`. `glow`: the color of a soft glow around the letters.
  void DrawText(const TextLayout& layout, const MarkedText& text, Vec2 origin, const Color& color,
                bool bold = false, const Color& glow = {0, 0, 0, 0});

  void PushClip(const Rect& area);
  void PopClip();

 private:
  /// Draws a box that is filled with a vertical gradient.
  void DrawShape(const Rect& area, const BoxShape& shape, const Color& topColor, const Color& bottomColor);
  /// Adds the vertices of a box to the batch, transformed to pixels, and returns them. `uv`: the part of the
  /// current texture that fills the box.
  std::span<Vertex> AddTransformedBox(const Rect& area, const BoxShape& shape, const Rect& uv,
                                      const Color& color);
  const Material& MaterialForBox(const Rect& area, const BoxShape& shape) const;

  /// The arguments of `DrawText`, and the material for the text.
  struct TextToDraw {
    const TextLayout& layout;
    const MarkedText& markedText;
    Vec2 origin;
    Color color;
    bool bold;
    Color glow;
    const Material& material;
  };
  void DrawTextGlow(const TextToDraw& text);
  void DrawGlyphs(const TextToDraw& text, bool asGlow);
  void DrawGlyph(const TextToDraw& text, const TextLayout::Glyph& glyph, const MarkupSpan& span, bool asGlow);

  // `origin`: the position of the glyph on the baseline, in pixels.

  void DrawAlignedGlyph(std::uint32_t glyphId, GlyphStyle style, Vec2 origin, const Color& color,
                        const Material& textMaterial);
  void DrawTransformedGlyph(std::uint32_t glyphId, const GlyphStyle& style, Vec2 origin, const Color& color,
                            const Material& textMaterial);
  std::span<Vertex> AddGlyphImage(std::uint32_t glyphId, const GlyphStyle& style, const Color& color,
                                  const Material& textMaterial);
  /// Returns null if the glyph doesn't fit into an empty atlas.
  const GlyphAtlas::Entry* FindGlyph(std::uint32_t glyphId, const GlyphStyle& style);
  /// Whether the current element is scaled or rotated.
  bool IsScaledOrRotated() const;
  bool IsLineVisible(float baseline, float fontSizeInPixels) const;
  Vec2 TransformOffset(Vec2 offset) const;

  void SelectMaterial(const Material& newMaterial);
  std::span<Vertex> LastQuad() { return std::span(mesh.vertices).last(4); }
  /// Sends the current batch to the painter, which may add it to its current draw call.
  void SubmitBatch();

  Painter& painter;
  const ElementMaterials& materials;
  GlyphAtlas* atlas;
  /// The transform from the coordinates of the current element to pixels.
  Affine toPixels;
  float opacity = 1;
  float pixelsPerUnit;
  /// Stack of clip areas in pixels. The last one is the current visible area.
  std::vector<Rect> visibleAreas;

  // The current batch: shapes with the same material and texture.
  const Material* material;
  TexturePtr texture;
  Mesh mesh;
};

}  // namespace Plotvane::Ui
