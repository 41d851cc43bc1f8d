#pragma once

#include <string>

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// A named point on one layer of a placed object, to which commands send other objects or the camera.
class AnchorNode : public TransformNode {
 public:
  struct Description : NodeDescription {
    std::string layer;
    float x = 0, y = 0, scale = 1;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"layer", &Description::layer}, Field{"x", &Description::x},
                     Field{"y", &Description::y}, Field{"scale", &Description::scale});
    }
  };

  static void Register(NodeRegistry& registry);

  /// The layer on which the point lies; null when there is none for the moment.
  virtual const SceneLayer* GetLayer() const { return layer; }
  virtual Vec2 GetWorldPosition() const;
  /// Never negative, also in a mirrored object.
  virtual float GetWorldScale() const;
};

}  // namespace Plotvane::Scene2DNodes
