#include "scene/Imposter.h"

#include <algorithm>
#include <cmath>

#include "scene/SceneSnapshot.h"

namespace Plotvane {
namespace {

/// In world units. Objects with a smaller diagonal count as invisible.
constexpr float MinDiagonal = 0.01F;

/// Appends the visible nodes of a container in drawing order. Nodes without bounds, such as particles, are
/// left out.
void CollectVisibleNodes(const TransformNode& container, std::vector<const Node*>& nodes) {
  for (const auto& child : container.Children()) {
    if (!child->IsActive()) continue;
    if (const auto* childContainer = dynamic_cast<const TransformNode*>(child.get())) {
      CollectVisibleNodes(*childContainer, nodes);
    } else if (child->layer && child->GetBounds()) {
      nodes.push_back(child.get());
    }
  }
}

Rect AddMargin(const Rect& rect, float margin) {
  return {rect.x - margin, rect.y - margin, rect.width + 2 * margin, rect.height + 2 * margin};
}

/// Expands an area to whole pixels. An image that isn't aligned to the pixels of the screen would look
/// blurred.
Rect AlignToPixels(const Rect& rect) {
  const float left = std::floor(rect.x), bottom = std::floor(rect.y);
  return {left, bottom, std::ceil(rect.Right()) - left, std::ceil(rect.Top()) - bottom};
}

/// Renders the nodes that are on `layer` to a new image. `pixels` is the image's area on the screen, `world`
/// the same area in world coordinates.
RenderTargetPtr RenderLayer(const std::vector<const Node*>& nodes, const SceneLayer& layer,
                            const Rect& pixels, const Rect& world, PixelFormat format, Graphics& graphics) {
  const RenderTargetPtr image = SceneSnapshot::Create(graphics, static_cast<int>(pixels.width),
                                                      static_cast<int>(pixels.height), {.withAlpha = true});
  const bool canDrawDirectly = image->Format() == format;
  const RenderTargetPtr canvas =
      canDrawDirectly ? image : graphics.AcquireTarget(image->Width(), image->Height(), format);
  {
    Painter painter(graphics, canvas, Camera::Showing(world));
    painter.Clear({0, 0, 0, 0});
    for (const Node* node : nodes) {
      if (node->layer == &layer) node->Draw(painter, layer, node->parent->ToWorld(layer));
    }
  }
  if (!canDrawDirectly) SceneSnapshot::Fill(graphics, image, canvas);
  return image;
}

}  // namespace

// Renders a separate image for each layer on which the object has nodes. With a single image, other objects
// could no longer appear between these layers.
std::shared_ptr<Imposter> Imposter::Render(TransformNode& object, const Material& effect, float margin,
                                           Graphics& graphics, Vec2 screenSize) {
  auto imposter = std::make_shared<Imposter>();
  object.Update(0);
  std::vector<const Node*> nodes;
  CollectVisibleNodes(object, nodes);
  const std::optional<Rect> bounds = object.GetBounds();
  const bool isVisible = !nodes.empty() && bounds && std::hypot(bounds->width, bounds->height) >= MinDiagonal;
  if (!isVisible) return imposter;

  const SceneCamera& camera = *object.Camera();
  const Affine worldToScreen =
      camera.View().WorldToScreen(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y));
  // Compute the area that the images cover, in pixels of the screen and in world coordinates.
  const Rect boundsOnScreen = worldToScreen.Bounds(*bounds);
  const Rect pixels = AlignToPixels(AddMargin(boundsOnScreen, margin * boundsOnScreen.height));
  const Rect world = worldToScreen.Inverse()->Bounds(pixels);

  const PixelFormat format = object.NeedsFloatTarget() ? PixelFormat::RGBA16F : PixelFormat::RGBA8;
  for (const SceneLayer& layer : camera.Layers()) {
    const bool hasNodes = std::ranges::find(nodes, &layer, &Node::layer) != nodes.end();
    const auto worldToLayer = camera.ToWorld(layer).Inverse();
    if (!hasNodes || !worldToLayer) continue;
    LayerImage layerImage{.layer = &layer,
                          .material = effect,
                          .image = RenderLayer(nodes, layer, pixels, world, format, graphics),
                          .area = worldToLayer->Bounds(world)};
    layerImage.material.blend = BlendState::Premultiplied();
    imposter->layerImages.push_back(std::move(layerImage));
  }
  return imposter;
}

void Imposter::SetProgress(float progress) {
  constexpr PropertyId progressProperty = "_k";
  for (LayerImage& layerImage : layerImages)
    layerImage.material.Set(progressProperty, std::clamp(progress, 0.0F, 1.0F));
}

void Imposter::Draw(Painter& painter, const SceneLayer& layer, const Affine& toWorld) const {
  for (const LayerImage& layerImage : layerImages) {
    if (layerImage.layer == &layer)
      painter.DrawQuad(layerImage.material, layerImage.image, toWorld, layerImage.area);
  }
}

}  // namespace Plotvane
