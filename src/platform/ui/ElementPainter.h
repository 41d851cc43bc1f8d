#pragma once

#include "platform/graphics/Painter.h"
#include "platform/text/GlyphAtlas.h"
#include "platform/text/TextLayout.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// The shader of all elements, and its cheaper forms for what covers much of the screen.
struct ElementMaterials {
  ElementMaterials(Graphics& graphics, const GlyphAtlas* atlas);

  Material all, plain, rectangle, glyphs;
};

/// Draws what elements consist of, in their order and in as few calls as that order allows.
class ElementPainter {
 public:
  /// `toPixels` leads from the canvas to the pixels of the painter's target, of which `seen` is the part to
  /// draw.
  ElementPainter(Painter& painter, const ElementMaterials& materials, GlyphAtlas* atlas,
                 const Affine& toPixels, const Rect& seen);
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
    TransformScope(ElementPainter& painter, const Affine& motion, float fading);
    ElementPainter& painter;
    Affine map;
    float opacity;
  };
  [[nodiscard]] TransformScope ScopedTransform(const Affine& motion, float fading) {
    return {*this, motion, fading};
  }

  void DrawBackground(const Background& background, const Rect& area);
  void DrawBox(const Rect& area, const Color& color, float radius = 0, float border = 0);
  void DrawTexture(const TexturePtr& texture, const Rect& area, const Rect& uv, float radius,
                   const Color& color);
  /// The first line begins below the origin. Colours of the markup replace `color`, but for its alpha.
  void DrawText(const TextLayout& layout, const MarkedText& text, Vec2 origin, const Color& color,
                bool bold = false);

  void PushClip(const Rect& area);
  void PopClip();

 private:
  void AddBox(const Rect& area, const BoxShape& shape, const Color& above, const Color& below,
              const Rect* uv = nullptr);
  /// What follows is drawn with that material.
  void Use(const Material& wanted);
  void Flush();

  Painter& painter;
  const ElementMaterials& materials;
  GlyphAtlas* atlas;
  Affine map;
  float opacity = 1;
  float pixelsPerUnit;
  std::vector<Rect> seen;  ///< in pixels, the innermost clip last
  const Material* material;
  TexturePtr texture;
  Mesh mesh;
};

}  // namespace Plotvane::Ui
