#pragma once

#include <optional>
#include <string>

#include "scene/TransformNode.h"

namespace Plotvane {

/// The root node of a scene object. Combines the object's position and scale with those of a running
/// transition.
class ObjectRootNode : public TransformNode {
 public:
  explicit ObjectRootNode(const SceneCamera& camera) : camera(camera) {}

  Vec2 transitionOffset;
  Vec2 transitionScale{1, 1};

  void ResetTransform() override;
  void ResetTransition();
  const SceneCamera* FindCamera() const override { return &camera; }
  Affine LocalToWorld(const SceneLayer& layer) const override {
    return camera.LayerToWorld(layer) * LocalTransform();
  }

 protected:
  Affine LocalTransform() const override;

 private:
  const SceneCamera& camera;
};

class Imposter;

/// An object that a story command has added to the scene. Later commands refer to it by its id.
struct SceneObject {
  SceneObject(std::string id, const SceneCamera& camera) : id(std::move(id)), root(camera) {}

  /// Shows or hides the object. Ends a running transition.
  void SetVisible(bool visible);
  /// Hides the object until an `AddObject` command shows it again.
  void HideUntilAdded();
  /// Resets the position, variables, tint and click target, but keeps the nodes.
  void ResetProperties();
  /// Performs one step of a move to `target`. `progress` is 0 at the start of the move and 1 at `target`;
  /// easing curves can overshoot. `isFinalStep` ends the move: the next one starts at `target`.
  void MoveTowards(const Placement& target, float progress, bool isFinalStep);
  void MoveTo(const Placement& target) { MoveTowards(target, /*progress=*/1, /*isFinalStep=*/true); }

  std::string id;
  ObjectRootNode root;
  /// Drawn instead of the object during some transitions. Otherwise null.
  std::shared_ptr<Imposter> imposter;
  /// Whether the current state has already added the object with an `AddObject` command. Until then,
  /// transitions ignore the object.
  bool isAdded = false;
  /// The description from which the nodes were created.
  NodeDescriptionPtr description;
  ObjectVariables variables;
  /// The object's placement at the end of the last finished move. The next move starts there.
  Placement placement;
  AnimatedTint tint;
  /// Id of the state or command to which a tap on the object jumps. Without a value, the object isn't
  /// clickable.
  std::optional<std::string> clickTarget;
};

}  // namespace Plotvane
