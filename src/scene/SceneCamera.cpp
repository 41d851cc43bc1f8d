#include "scene/SceneCamera.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

namespace Plotvane {

SceneCamera::SceneCamera(int designWidth, int designHeight, std::vector<SceneLayer> layers)
    : width(static_cast<float>(designWidth)),
      height(static_cast<float>(designHeight)),
      layers(std::move(layers)) {
  for (SceneLayer& layer : this->layers) layer.designToWorldScale = DesignToWorldScale();
}

const SceneLayer* SceneCamera::FindLayer(std::string_view name) const {
  const auto found = std::ranges::find(layers, name, &SceneLayer::name);
  return found == layers.end() ? nullptr : &*found;
}

std::vector<SceneLayer*> SceneCamera::FindLayers(std::span<const std::string> names) {
  const std::unordered_set<std::string_view> wanted(names.begin(), names.end());
  std::vector<SceneLayer*> found;
  for (SceneLayer& layer : layers) {
    if (wanted.contains(layer.name)) found.push_back(&layer);
  }
  return found;
}

void SceneCamera::SetPositionAndZoom(const Placement& placement) {
  if (!(placement.scale > 0)) return;
  zoom = placement.scale;
  layerOffset = {(1 - zoom) / 2 * width - placement.x * zoom, (1 - zoom) / 2 * height - placement.y * zoom};
  for (SceneLayer& layer : layers) layer.shake = {};
}

void SceneCamera::MoveTowards(const Placement& target, float progress, bool isFinalStep) {
  if (isFinalStep) return MoveTo(target);
  SetPositionAndZoom(LerpCamera(lastReachedTarget, target, progress));
}

void SceneCamera::MoveTo(const Placement& target) {
  if (!(target.scale > 0)) return;
  lastReachedTarget = target;
  SetPositionAndZoom(target);
}

void SceneCamera::Shake(std::span<const std::string> layerNames, Vec2 offset) {
  for (SceneLayer& layer : layers) layer.shake = {};
  for (SceneLayer* layer : FindLayers(layerNames)) layer->shake = offset * layer->parallaxFactor;
}

Affine SceneCamera::LayerToWorld(const SceneLayer& layer) const {
  const float unit = layer.designToWorldScale;
  const Affine designToWorld{unit, 0, 0, unit, -unit * width / 2, -unit * height / 2};
  const float scale = 1 + (zoom - 1) * std::clamp(layer.parallaxFactor, 0.0F, 1.0F);
  const Vec2 offset = layerOffset * layer.parallaxFactor + layer.shake;
  return designToWorld * Affine{scale, 0, 0, scale, offset.x, offset.y};
}

Vec2 SceneCamera::WorldToDesignUnits(Vec2 worldPosition) const {
  return worldPosition * (1 / DesignToWorldScale()) + Vec2{width / 2, height / 2};
}

// Interpolates the scale exponentially, so that it changes by a constant factor per time step.
Placement LerpCamera(const Placement& from, const Placement& to, float progress) {
  if (!(from.scale > 0 && to.scale > 0)) return from;
  // Below this difference, the exponential interpolation would divide by almost 0.
  constexpr float MinScaleDifference = 0.01F;
  float scale = std::lerp(from.scale, to.scale, progress);
  float positionProgress = progress;
  if (std::abs(from.scale - to.scale) >= MinScaleDifference) {
    scale = from.scale * std::pow(to.scale / from.scale, progress);
    // Interpolate the position in proportion to the width of the visible area, so that the view zooms towards
    // a fixed point. The width is 1 / scale. Here, all widths are multiplied by `from.scale * to.scale`.
    const float initialWidth = to.scale, finalWidth = from.scale;
    const float currentWidth = initialWidth * std::pow(finalWidth / initialWidth, progress);
    positionProgress = (initialWidth - currentWidth) / (initialWidth - finalWidth);
  }
  return {std::lerp(from.x, to.x, positionProgress), std::lerp(from.y, to.y, positionProgress), scale};
}

}  // namespace Plotvane
