#include "scene/Imposter.h"

#include <algorithm>
#include <cmath>

#include "scene/SceneSnapshot.h"

namespace Plotvane {
namespace {

/// What is shown of the object, in the order in which it is drawn. What has no bounds, such as particles,
/// stays out of the picture.
void CollectParts(const TransformNode& container, std::vector<const Node*>& parts) {
  for (const auto& child : container.Children()) {
    if (!child->IsActive()) continue;
    if (const auto* inner = dynamic_cast<const TransformNode*>(child.get())) {
      CollectParts(*inner, parts);
    } else if (child->layer && child->GetBounds()) {
      parts.push_back(child.get());
    }
  }
}

/// The whole pixels of the screen that the rectangle touches, so that the picture looks as sharp as its
/// object.
Rect ToWholePixels(const Rect& rect) {
  const float left = std::floor(rect.x), bottom = std::floor(rect.y);
  return {left, bottom, std::ceil(rect.Right()) - left, std::ceil(rect.Top()) - bottom};
}

}  // namespace

Imposter::Imposter(TransformNode& object, const Material& effect, float room, Graphics& graphics,
                   Vec2 screen) {
  object.Update(0);
  std::vector<const Node*> parts;
  CollectParts(object, parts);
  const std::optional<Rect> bounds = object.GetBounds();
  if (parts.empty() || !bounds || std::hypot(bounds->width, bounds->height) < 0.01F) return;

  const SceneCamera& camera = *object.Camera();
  const Affine toScreen = camera.View().WorldToScreen(static_cast<int>(screen.x), static_cast<int>(screen.y));
  Rect pixels = toScreen.Bounds(*bounds);
  const float margin = room * pixels.height;
  pixels = ToWholePixels(
      {pixels.x - margin, pixels.y - margin, pixels.width + 2 * margin, pixels.height + 2 * margin});
  const Rect world = toScreen.Inverse()->Bounds(pixels);

  const PixelFormat format = object.NeedsFloatTarget() ? PixelFormat::RGBA16F : PixelFormat::RGBA8;
  for (const SceneLayer& layer : camera.Layers()) {
    if (std::ranges::find(parts, &layer, &Node::layer) == parts.end()) continue;
    const auto toLayer = camera.ToWorld(layer).Inverse();
    if (!toLayer) continue;
    const auto picture = SceneSnapshot::Create(graphics, static_cast<int>(pixels.width),
                                               static_cast<int>(pixels.height), {.withAlpha = true});
    const RenderTargetPtr canvas = picture->Format() == format
                                       ? picture
                                       : graphics.AcquireTarget(picture->Width(), picture->Height(), format);
    {
      Painter painter(graphics, canvas, Camera::Showing(world));
      painter.Clear({0, 0, 0, 0});
      for (const Node* part : parts) {
        if (part->layer == &layer) part->Draw(painter, layer, part->parent->ToWorld(layer));
      }
    }
    if (canvas != picture) SceneSnapshot::Fill(graphics, picture, canvas);
    Sheet& sheet = sheets.emplace_back(Sheet{&layer, effect, picture, toLayer->Bounds(world)});
    sheet.material.blend = BlendState::Premultiplied();
  }
}

void Imposter::SetProgress(float k) {
  constexpr PropertyId progress = "_k";
  for (Sheet& sheet : sheets) sheet.material.Set(progress, std::clamp(k, 0.0F, 1.0F));
}

void Imposter::Draw(Painter& painter, const SceneLayer& layer, const Affine& toWorld) const {
  for (const Sheet& sheet : sheets) {
    if (sheet.layer == &layer) painter.DrawQuad(sheet.material, sheet.picture, toWorld, sheet.place);
  }
}

}  // namespace Plotvane
