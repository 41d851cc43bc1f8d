#pragma once

#include <optional>
#include <string>

#include "scene/TransformNode.h"

namespace Plotvane {

/// The top container of a placed object. Transitions may shift and stretch it for a while on top of its
/// placement.
class ObjectRootNode : public TransformNode {
 public:
  explicit ObjectRootNode(const SceneCamera& camera) : camera(camera) {}

  Vec2 transitionOffset;
  Vec2 transitionScale{1, 1};

  void ResetTransform() override;
  const SceneLayer* FindLayer(std::string_view name) const override { return camera.FindLayer(name); }
  Affine ToWorld(const SceneLayer& layer) const override { return camera.ToWorld(layer) * Placed(); }

 protected:
  Affine Placed() const override;

 private:
  const SceneCamera& camera;
};

/// Something that the story has put into the scene and goes on to address by its id.
struct SceneObject {
  SceneObject(std::string id, const SceneCamera& camera) : id(std::move(id)), root(camera) {}

  /// Puts the object somewhere on its way.
  void Place(const Placement& place) {
    root.position = {place.x, place.y};
    root.scale = place.scale;
  }
  /// The way ends here and the next one starts here.
  void Arrive(const Placement& place) {
    placement = place;
    Place(place);
  }

  std::string id;
  ObjectRootNode root;
  /// What the nodes were built from.
  NodeDescriptionPtr description;
  ObjectVariables variables;
  /// Where the last move led, and where the next one starts.
  Placement placement;
  ChangingTint tint;
  /// Where the story goes when the object is tapped.
  std::optional<std::string> clickTarget;
};

}  // namespace Plotvane
