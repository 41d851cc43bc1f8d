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
  void ResetTransition();
  const SceneCamera* Camera() const override { return &camera; }
  Affine ToWorld(const SceneLayer& layer) const override { return camera.ToWorld(layer) * Placed(); }

 protected:
  Affine Placed() const override;

 private:
  const SceneCamera& camera;
};

class Imposter;

/// Something that the story has put into the scene and goes on to address by its id.
struct SceneObject {
  SceneObject(std::string id, const SceneCamera& camera) : id(std::move(id)), root(camera) {}

  /// Also ends a transition that is on its way.
  void Show(bool isShown);
  /// Interpolates from the end of the last move to `target`. Call it with `arrives` at the end of a move: the
  /// next one then starts from there.
  void MoveTowards(const Placement& target, float way, bool arrives);
  void MoveTo(const Placement& target) { MoveTowards(target, 1, true); }

  std::string id;
  ObjectRootNode root;
  /// The picture that a transition shows in place of the object.
  std::shared_ptr<Imposter> imposter;
  /// The present state has added it. Until then it only waits, hidden, with the nodes that it had.
  bool isAdded = false;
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
