#pragma once

#include <string>

#include "scene/Tint.h"

namespace Plotvane {

/// One of the named sheets that the scene is painted on, the farthest first.
struct SceneLayer {
  std::string name;
  /// The parallax: how strongly the scene's camera moves and zooms the layer. Far things follow it less than
  /// near ones; 0 pins the layer to the view.
  float influence = 1;
  ChangingTint tint;
  /// The push that the present step of a shake gives the layer.
  Vec2 shake;
  /// World units per unit of the design.
  float designToWorldScale = 1;
};

}  // namespace Plotvane
