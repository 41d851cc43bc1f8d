#pragma once

#include "platform/graphics/Texture.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Shows a texture. By default, the element is as large as the texture, with one canvas unit per pixel. The
/// radius of the background also rounds the corners of the texture.
class ImageView : public Element {
 public:
  /// How the texture is scaled if its aspect ratio differs from that of the element.
  enum class Fit {
    Stretch,  ///< fills the element and distorts the texture
    Contain,  ///< shows the whole texture and leaves part of the element empty
    Cover,    ///< fills the element and crops the texture
  };

  void SetTexture(TexturePtr newTexture);
  const TexturePtr& GetTexture() const { return texture; }

  Color color{1, 1, 1, 1};
  Fit fit = Fit::Stretch;

  float ContentWidth(float availableWidth) const override;
  float ContentHeight(float width) const override;
  void Paint(ElementPainter& painter) const override;
  bool ReadTypeSpecificAttribute(const Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::make_shared<ImageView>(*this);
  }

 private:
  Vec2 TextureSize() const;
  void PaintTexture(ElementPainter& painter) const;

  TexturePtr texture;
};

}  // namespace Plotvane::Ui
