#pragma once

#include "platform/graphics/Texture.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Shows a texture, by itself one unit large for each pixel. The radius of `look` rounds its corners.
class Picture : public Element {
 public:
  enum class Fit {
    Stretch,
    Contain,  ///< whole and in its own shape
    Cover,    ///< in its own shape, as large as needed to leave nothing bare
  };

  void SetTexture(TexturePtr newTexture);
  const TexturePtr& GetTexture() const { return texture; }

  Color color{1, 1, 1, 1};
  Fit fit = Fit::Stretch;
  /// The part of the texture to show.
  Rect part{0, 0, 1, 1};

  float ContentWidth(float room) const override;
  float ContentHeight(float width) const override;
  void Paint(ElementPainter& painter) const override;
  bool ReadAttribute(const Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> NewCopy() const override { return std::make_shared<Picture>(*this); }

 private:
  Vec2 PixelSize() const;

  TexturePtr texture;
};

}  // namespace Plotvane::Ui
