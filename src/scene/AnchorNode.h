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
    static constexpr auto Fields = Members(Field{"layer", &Description::layer}, Field{"x", &Description::x},
                                           Field{"y", &Description::y}, Field{"scale", &Description::scale});
  };

  static void Register(NodeRegistry& registry);

  /// Returns the layer that the anchor is on. Returns null if the anchor is attached to a character that
  /// doesn't exist.
  virtual const SceneLayer* GetLayer() const { return layer; }
  virtual Vec2 GetWorldPosition() const;
  /// Returns the anchor's scale in world coordinates. It is positive even if the object is flipped.
  virtual float GetWorldScale() const;
};

}  // namespace Plotvane::Scene2DNodes
