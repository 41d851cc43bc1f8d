#pragma once

#include <optional>
#include <string>

#include "scene/TransformNode.h"

namespace Plotvane {

/// The outermost container of a scene object. Adds the offset and scale of a running transition to those of
/// the object.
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
  /// Resets the position, variables, tint and click target, but keeps the nodes.
  void ResetProperties();
  /// Moves the object towards `target`, starting where the last finished move ended. `progress` is 0 at the
  /// start and 1 at `target`; easing can exceed this range. After the final step, the next move starts at
  /// `target`.
  void MoveTowards(const Placement& target, float progress, bool isFinalStep);
  void MoveTo(const Placement& target) { MoveTowards(target, /*progress=*/1, /*isFinalStep=*/true); }

  std::string id;
  ObjectRootNode root;
  /// Drawn instead of the object during some transitions. Otherwise null.
  std::shared_ptr<Imposter> imposter;
  /// Whether a command of the current state has added the object. Until then, the object is hidden, but keeps
  /// the nodes of the previous state, so that they can be reused.
  bool isAdded = false;
  /// The description from which the nodes were created.
  NodeDescriptionPtr description;
  ObjectVariables variables;
  /// Where the last finished move ended. The next move starts there.
  Placement placement;
  AnimatedTint tint;
  /// Id of the state or command to which a tap on the object jumps. Without a value, the object isn't
  /// clickable.
  std::optional<std::string> clickTarget;
};

}  // namespace Plotvane
