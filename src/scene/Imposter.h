#pragma once

#include <vector>

#include "platform/graphics/Graphics.h"
#include "scene/TransformNode.h"

namespace Plotvane {

/// A picture of a whole object that stands in its place while a transition draws the object coming or going:
/// parts that overlap fade as one. It does not follow what the object does meanwhile.
class Imposter {
 public:
  /// The object must be shown. `effect` draws the picture ("_MainTex", its colours multiplied by their alpha)
  /// as far as it is there ("_k"), and may need room around it, as a part of the picture's height.
  Imposter(TransformNode& object, const Material& effect, float room, Graphics& graphics, Vec2 screen);

  /// From 0, nothing, to 1, all of it.
  void SetProgress(float k);
  void Draw(Painter& painter, const SceneLayer& layer, const Affine& toWorld) const;

 private:
  /// What the object has on one layer.
  struct Sheet {
    const SceneLayer* layer;
    Material material;
    RenderTargetPtr picture;
    /// In the coordinates of the layer.
    Rect place;
  };

  std::vector<Sheet> sheets;
};

}  // namespace Plotvane
