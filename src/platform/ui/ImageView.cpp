#include "platform/ui/ImageView.h"

#include "platform/ui/Attribute.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

void ImageView::SetTexture(TexturePtr newTexture) {
  if (texture == newTexture) return;
  texture = std::move(newTexture);
  InvalidateLayout();
}

Vec2 ImageView::TextureSize() const {
  if (!texture) return {};
  return {static_cast<float>(texture->Width()), static_cast<float>(texture->Height())};
}

float ImageView::ContentWidth(float /*availableWidth*/) const {
  return TextureSize().x;
}

float ImageView::ContentHeight(float width) const {
  const Vec2 size = TextureSize();
  return size.x > 0 ? width * size.y / size.x : 0;
}

void ImageView::Paint(ElementPainter& painter) const {
  painter.DrawBackground(background, Area());
  PaintTexture(painter);
  PaintChildren(painter);
}

void ImageView::PaintTexture(ElementPainter& painter) const {
  const Vec2 size = TextureSize();
  Rect area = Area();
  if (size.x <= 0 || size.y <= 0 || area.width <= 0 || area.height <= 0) return;

  const float scaleX = area.width / size.x, scaleY = area.height / size.y;
  Rect uv{0, 0, 1, 1};
  if (fit == Fit::Cover) {
    const float scale = std::max(scaleX, scaleY);
    const float visibleWidth = scaleX / scale, visibleHeight = scaleY / scale;
    uv = {(1 - visibleWidth) / 2, (1 - visibleHeight) / 2, visibleWidth, visibleHeight};
  } else if (fit == Fit::Contain) {
    const float scale = std::min(scaleX, scaleY);
    const float width = size.x * scale, height = size.y * scale;
    area = {area.x + (area.width - width) / 2, area.y + (area.height - height) / 2, width, height};
  }
  painter.DrawTexture(texture, area, uv, background.radius, color);
}

bool ImageView::ReadAttribute(const Attribute& attribute) {
  if (attribute.landscape) return Element::ReadAttribute(attribute);
  if (attribute.name == "picture") return Assign(texture, attribute.AsTexture());
  if (attribute.name == "color") return Assign(color, attribute.AsColor());
  if (attribute.name == "fit") {
    fit = attribute.OneOf<Fit>({{"stretch", Fit::Stretch}, {"contain", Fit::Contain}, {"cover", Fit::Cover}});
    return true;
  }
  return Element::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
