#pragma once

#include <string>

#include "scene/Tint.h"

namespace Plotvane {

/// A layer of the scene. Layers are drawn from back to front.
struct SceneLayer {
  std::string name;
  /// How strongly the scene's camera moves and zooms the layer. Distant layers have smaller values than near
  /// ones. A layer with 0 doesn't move.
  float parallaxFactor = 1;
  AnimatedTint tint;
  /// Offset of the layer in the current step of a camera shake.
  Vec2 shake;
  /// Factor that converts lengths from design units, in which scene layouts are measured, to world units.
  float designToWorldScale = 1;
};

}  // namespace Plotvane
