#include "platform/ui/ImageView.h"

#include <algorithm>

#include "platform/ui/Attribute.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

/// Returns the largest centered part of an area that has the aspect ratio of the texture.
Rect ContainedArea(Vec2 textureSize, const Rect& area) {
  const float scale = std::min(area.width / textureSize.x, area.height / textureSize.y);
  const float width = textureSize.x * scale, height = textureSize.y * scale;
  return {area.x + (area.width - width) / 2, area.y + (area.height - height) / 2, width, height};
}

/// Returns the texture coordinates of the part that is visible when the texture is scaled to cover an area.
Rect CroppedUv(Vec2 textureSize, const Rect& area) {
  const float scaleX = area.width / textureSize.x, scaleY = area.height / textureSize.y;
  const float scale = std::max(scaleX, scaleY);
  const float visibleWidth = scaleX / scale, visibleHeight = scaleY / scale;
  return {(1 - visibleWidth) / 2, (1 - visibleHeight) / 2, visibleWidth, visibleHeight};
}

}  // namespace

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
  painter.DrawBackground(background, Bounds());
  PaintTexture(painter);
  PaintChildren(painter);
}

void ImageView::PaintTexture(ElementPainter& painter) const {
  const Vec2 size = TextureSize();
  const bool isEmpty = size.x <= 0 || size.y <= 0 || Bounds().IsEmpty();
  if (isEmpty) return;
  const Rect area = fit == Fit::Contain ? ContainedArea(size, Bounds()) : Bounds();
  const Rect uv = fit == Fit::Cover ? CroppedUv(size, Bounds()) : Rect{0, 0, 1, 1};
  painter.DrawTexture(texture, area, uv, background.radius, color);
}

bool ImageView::ReadTypeSpecificAttribute(const Attribute& attribute) {
  if (attribute.name == "picture") return Assign(texture, attribute.AsTexture());
  if (attribute.name == "color") return Assign(color, attribute.AsColor());
  if (attribute.name == "fit") {
    fit =
        attribute.AsEnum<Fit>({{"stretch", Fit::Stretch}, {"contain", Fit::Contain}, {"cover", Fit::Cover}});
    return true;
  }
  return false;
}

}  // namespace Plotvane::Ui
