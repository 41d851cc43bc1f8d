#pragma once

#include <string>

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// A named point of a scene object, to which commands move other objects or the camera.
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

  /// The layer of the anchor's position. Null if the anchor has no position at the moment.
  virtual const SceneLayer* GetLayer() const { return layer; }
  virtual Vec2 GetWorldPosition() const;
  /// Always positive, even if the object is flipped.
  virtual float GetWorldScale() const;
};

}  // namespace Plotvane::Scene2DNodes
