#pragma once

#include <memory>
#include <vector>

#include "platform/graphics/Graphics.h"
#include "scene/TransformNode.h"

namespace Plotvane {

/// An image of a whole object that is drawn in place of the object during a transition. Fading the nodes
/// individually would reveal where they overlap. The image is rendered once, so the object's animations are
/// frozen.
class Imposter {
 public:
  /// Renders the images of an object. The object must be visible.
  ///
  /// `effect` is the material of the transition. It receives the image as "_MainTex", with premultiplied
  /// alpha, and the visibility as "_k". `margin` is the space that the effect needs around the object, as a
  /// fraction of the object's height.
  static std::shared_ptr<Imposter> Render(TransformNode& object, const Material& effect, float margin,
                                          Graphics& graphics, Vec2 screenSize);

  /// Sets how much of the object the transition shows: from 0 (invisible) to 1 (completely visible).
  void SetProgress(float visibility);
  void Draw(Painter& painter, const SceneLayer& layer, const Affine& layerToWorld) const;

 private:
  /// Image of the object's nodes on one layer.
  struct LayerImage {
    const SceneLayer* layer;
    Material material;
    RenderTargetPtr image;
    /// The area in which the image is drawn, in the coordinates of the layer.
    Rect area;
  };

  std::vector<LayerImage> layerImages;
};

}  // namespace Plotvane
