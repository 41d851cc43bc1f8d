#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/graphics/Painter.h"
#include "scene/SceneCamera.h"

namespace Plotvane {

struct NodeRegistry;
namespace Scene2DNodes {
class TransformNode;
}

/// The variables of one scene object, by name. Stories set them to change the appearance and the texts of the
/// object.
using ObjectVariables = std::map<std::string, std::string>;

/// A node of the scene graph: an image, a text, or a container of other nodes. A container owns its nodes.
/// Nodes are drawn in tree order, later ones on top. Hidden nodes are neither drawn nor found by hit tests.
///
/// A node that changes another node of the same object finds it with `FindInSameObject`.
class Node {
 public:
  Node() = default;
  virtual ~Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  /// Id of the description from which the node was created.
  std::string id;
  /// The container that owns the node.
  Scene2DNodes::TransformNode* parent = nullptr;
  /// The layer on which the node is drawn. Null for nodes that draw nothing themselves, such as containers.
  const SceneLayer* layer = nullptr;

  bool IsActive() const { return active; }
  /// Shows or hides the node and its descendants.
  ///
  /// When an object is created or its variables change, this function is also called with `true` for nodes
  /// that are already visible, parents first. Nodes that modify other nodes then apply their changes, and
  /// animations that don't loop restart.
  virtual void SetActive(bool value) { active = value; }
  /// Called at the end of a frame in which the node or one of its ancestors was shown or hidden. Used by
  /// nodes that only run while they are visible, such as videos. Also called for new nodes that are visible.
  virtual void OnVisibilityChanged(bool /*isVisible*/) {}
  /// Sets the combined tint of a layer and the object. Called for the node's own layer or, if it has none,
  /// for every layer.
  virtual void ApplyLayerColor(const SceneLayer& /*tintedLayer*/, const Tint& /*combinedTint*/) {}
  /// Plays an animation from its start, at its normal speed. A `DragonbonesNode` only shows the first pose of
  /// an animation that doesn't loop.
  void Play(const std::string& animation) { Animate(animation, PlayFromStart); }
  /// Pass this as the `progress` of `Animate` to play the animation instead of showing a single pose.
  static constexpr float PlayFromStart = -1;
  /// Shows a single pose of an animation. `progress`: from 0 for its start to 1 for its end, or
  /// `PlayFromStart`.
  virtual void Animate(const std::string& /*animation*/, float /*progress*/) {}
  virtual void SetVariables(const ObjectVariables&) {}
  /// Returns the bounding box of the node's visible content in world coordinates. Returns no value if nothing
  /// is visible.
  virtual std::optional<Rect> GetBounds() const { return {}; }
  /// Whether a visible part of the node covers this position.
  virtual bool HitTest(Vec2 /*worldPosition*/) { return false; }
  virtual void Update(float /*seconds*/) {}
  /// Whether the node must be drawn to a floating-point target, because its blend mode produces color values
  /// outside of 0 to 1.
  virtual bool NeedsFloatRenderTarget() const { return false; }
  /// Draws the node's content on the given layer. `parentToWorld` converts the coordinates of the node's
  /// parent to world coordinates.
  virtual void Draw(Painter&, const SceneLayer&, const Affine& /*parentToWorld*/) const {}

  /// Called in every frame, and when the scene is shown or hidden. Calls `OnVisibilityChanged` if the
  /// visibility has changed since the last call. `isVisible`: whether the scene, the node and all of the
  /// node's ancestors are visible.
  virtual void UpdateEffectiveVisibility(bool isVisible) {
    if (isVisible == wasVisible) return;
    wasVisible = isVisible;
    OnVisibilityChanged(isVisible);
  }

 protected:
  /// Visibility at the last call of `UpdateEffectiveVisibility`.
  bool wasVisible = false;

 private:
  bool active = true;
};

}  // namespace Plotvane
