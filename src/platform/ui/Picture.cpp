#include "platform/ui/Picture.h"

#include "platform/ui/Attribute.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

void Picture::SetTexture(TexturePtr newTexture) {
  if (texture == newTexture) return;
  texture = std::move(newTexture);
  InvalidateLayout();
}

Vec2 Picture::PixelSize() const {
  if (!texture) return {};
  return {static_cast<float>(texture->Width()) * part.width,
          static_cast<float>(texture->Height()) * part.height};
}

float Picture::ContentWidth(float /*room*/) const {
  return PixelSize().x;
}

float Picture::ContentHeight(float width) const {
  const Vec2 size = PixelSize();
  return size.x > 0 ? width * size.y / size.x : 0;
}

void Picture::Paint(ElementPainter& painter) const {
  painter.DrawLook(look, Area());
  const Vec2 size = PixelSize();
  if (texture && size.x > 0 && size.y > 0 && Area().width > 0 && Area().height > 0) {
    Rect place = Area();
    Rect shown = part;
    // How much wider the place is than the picture.
    const float stretch = place.width / place.height * size.y / size.x;
    const Vec2 keep = stretch > 1 ? Vec2{1, 1 / stretch} : Vec2{stretch, 1};
    if (fit == Fit::Cover) {
      shown = {part.x + part.width * (1 - keep.x) / 2, part.y + part.height * (1 - keep.y) / 2,
               part.width * keep.x, part.height * keep.y};
    } else if (fit == Fit::Contain) {
      const Vec2 used{place.width * keep.y, place.height * keep.x};
      place = {place.x + (place.width - used.x) / 2, place.y + (place.height - used.y) / 2, used.x, used.y};
    }
    painter.DrawPicture(texture, place, shown, look.radius, color);
  }
  PaintChildren(painter);
}

bool Picture::ReadAttribute(const Attribute& attribute) {
  if (attribute.landscape) return Element::ReadAttribute(attribute);
  if (attribute.name == "picture") return texture = attribute.AsPicture(), true;
  if (attribute.name == "color") return color = attribute.AsColor(), true;
  if (attribute.name == "fit") {
    fit = attribute.OneOf<Fit>({{"stretch", Fit::Stretch}, {"contain", Fit::Contain}, {"cover", Fit::Cover}});
    return true;
  }
  return Element::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
