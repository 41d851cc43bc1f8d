#include "scene/Imposter.h"

#include <algorithm>
#include <cmath>

#include "scene/SceneSnapshot.h"

namespace Plotvane {
namespace {

/// Whether an object with these bounds, in world coordinates, is large enough to be visible.
bool HasVisibleSize(const Rect& bounds) {
  constexpr float MinDiagonal = 0.01F;
  return std::hypot(bounds.width, bounds.height) >= MinDiagonal;
}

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

/// Expands an area to whole pixels. An image that isn't aligned to the pixels of the screen would look
/// blurred.
Rect AlignToPixels(const Rect& rect) {
  const float left = std::floor(rect.x), bottom = std::floor(rect.y);
  return {left, bottom, std::ceil(rect.Right()) - left, std::ceil(rect.Top()) - bottom};
}

/// The area that the images of an object cover.
struct ImageArea {
  /// The area in pixels of the screen.
  Rect pixels;
  /// The same area in world coordinates.
  Rect world;
};

/// Returns the area that an object covers, plus a margin. `bounds`: the object's bounds in world coordinates.
/// `margin`: a fraction of the object's height.
ImageArea FindImageArea(const Rect& bounds, float margin, const Camera& view, Vec2 screenSize) {
  const Affine worldToScreen =
      view.WorldToScreen(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y));
  const Rect boundsOnScreen = worldToScreen.TransformedBounds(bounds);
  const float marginOnScreen = margin * boundsOnScreen.height;
  const Rect pixels = AlignToPixels(boundsOnScreen.WithMargin({marginOnScreen, marginOnScreen}));
  return {.pixels = pixels, .world = worldToScreen.Inverse()->TransformedBounds(pixels)};
}

/// Renders the nodes that are on `layer` to a new image.
RenderTargetPtr RenderLayer(const std::vector<const Node*>& nodes, const SceneLayer& layer,
                            const ImageArea& area, bool needsFloatRenderTarget, Graphics& graphics) {
  const RenderTargetPtr image =
      SceneSnapshot::Create(graphics, static_cast<int>(area.pixels.width),
                            static_cast<int>(area.pixels.height), {.withAlpha = true});
  const auto draw = [&](Painter& painter) {
    painter.Clear({0, 0, 0, 0});
    for (const Node* node : nodes) {
      if (node->layer == &layer) node->Draw(painter, layer, node->parent->LocalToWorld(layer));
    }
  };
  SceneSnapshot::Render(graphics, image, Camera::FromRect(area.world), needsFloatRenderTarget, draw);
  return image;
}

}  // namespace

// Renders an object of the scene to images, which are drawn in its place during a transition. Each layer on
// which the object has nodes gets an image of its own: with a single image, other objects could no longer
// appear between these layers.
std::shared_ptr<Imposter> Imposter::Render(TransformNode& object, const Material& effect, float margin,
                                           Graphics& graphics, Vec2 screenSize) {
  auto imposter = std::make_shared<Imposter>();
  // Bring the nodes up to date: they aren't updated while the object is hidden.
  object.Update(0);
  std::vector<const Node*> nodes;
  CollectVisibleNodes(object, nodes);
  const std::optional<Rect> bounds = object.GetBounds();
  const bool isVisible = !nodes.empty() && bounds && HasVisibleSize(*bounds);
  if (!isVisible) return imposter;

  const SceneCamera& camera = *object.FindCamera();
  const ImageArea area = FindImageArea(*bounds, margin, camera.WorldCamera(), screenSize);
  const bool needsFloatRenderTarget = object.NeedsFloatRenderTarget();
  Material material = effect;
  material.blend = BlendState::Premultiplied();
  for (const SceneLayer& layer : camera.Layers()) {
    const bool hasNodes = std::ranges::find(nodes, &layer, &Node::layer) != nodes.end();
    const auto worldToLayer = camera.LayerToWorld(layer).Inverse();
    if (!hasNodes || !worldToLayer) continue;
    const RenderTargetPtr image = RenderLayer(nodes, layer, area, needsFloatRenderTarget, graphics);
    const Rect layerArea = worldToLayer->TransformedBounds(area.world);
    imposter->layerImages.push_back({&layer, material, image, layerArea});
  }
  return imposter;
}

void Imposter::SetProgress(float visibility) {
  constexpr PropertyId visibilityProperty = "_k";
  for (LayerImage& layerImage : layerImages)
    layerImage.material.Set(visibilityProperty, std::clamp(visibility, 0.0F, 1.0F));
}

void Imposter::Draw(Painter& painter, const SceneLayer& layer, const Affine& layerToWorld) const {
  for (const LayerImage& layerImage : layerImages) {
    if (layerImage.layer == &layer)
      painter.DrawQuad(layerImage.material, layerImage.image, layerToWorld, layerImage.area);
  }
}

}  // namespace Plotvane
