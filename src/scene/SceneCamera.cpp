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

void SceneCamera::SetPlacement(const Placement& target) {
  if (!(target.scale > 0)) return;
  zoom = target.scale;
  position = {(1 - zoom) / 2 * width - target.x * zoom, (1 - zoom) / 2 * height - target.y * zoom};
  for (SceneLayer& layer : layers) layer.shake = {};
}

void SceneCamera::MoveTowards(const Placement& target, float way, bool arrives) {
  if (arrives) return MoveTo(target);
  SetPlacement(LerpCamera(lastTarget, target, way));
}

void SceneCamera::MoveTo(const Placement& target) {
  if (!(target.scale > 0)) return;
  lastTarget = target;
  SetPlacement(target);
}

void SceneCamera::Shake(std::span<const std::string> names, Vec2 push) {
  for (SceneLayer& layer : layers) layer.shake = {};
  for (SceneLayer* layer : FindLayers(names)) layer->shake = push * layer->influence;
}

void SceneCamera::Shake(std::span<const std::string> names, Vec2 most, Random& random) {
  const float x = random.Between(-most.x, most.x);
  const float y = random.Between(-most.y, most.y);
  Shake(names, {x, y});
}

Affine SceneCamera::ToWorld(const SceneLayer& layer) const {
  const float unit = layer.designToWorldScale;
  const Affine design{unit, 0, 0, unit, -unit * width / 2, -unit * height / 2};
  const float scale = 1 + (zoom - 1) * std::clamp(layer.influence, 0.0F, 1.0F);
  const Vec2 offset = position * layer.influence + layer.shake;
  return design * Affine{scale, 0, 0, scale, offset.x, offset.y};
}

Vec2 SceneCamera::ToDesign(Vec2 world) const {
  return world * (1 / DesignToWorldScale()) + Vec2{width / 2, height / 2};
}

Placement LerpCamera(const Placement& from, const Placement& to, float progress) {
  if (!(from.scale > 0 && to.scale > 0)) return from;
  float scale = std::lerp(from.scale, to.scale, progress);
  float way = progress;
  if (std::abs(from.scale - to.scale) >= 0.01F) {
    scale = from.scale * std::pow(to.scale / from.scale, progress);
    const float remaining = to.scale * std::pow(from.scale / to.scale, progress);
    way = (to.scale - remaining) / (to.scale - from.scale);
  }
  return {std::lerp(from.x, to.x, way), std::lerp(from.y, to.y, way), scale};
}

}  // namespace Plotvane
