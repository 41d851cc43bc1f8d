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

/// The variables of one scene object. Stories set them to choose variants and texts.
using ObjectVariables = std::map<std::string, std::string>;

/// A node of the scene graph: an image, a text, or a container of other nodes. A container owns its nodes.
/// Nodes are drawn in the order of the tree, later ones on top. Hidden nodes are neither drawn nor hit.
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
  /// When an object is created or its variables change, `SetActive(true)` is called for each of its visible
  /// nodes, even for those that were visible before, from the top of the tree down. Nodes that change other
  /// nodes do that in this call. Animations that play only once start again.
  virtual void SetActive(bool value) { active = value; }
  /// Called at the end of a frame in which the node, or a container around it, was shown or hidden. For nodes
  /// that run only while they are visible, such as videos. New nodes are invisible.
  virtual void OnVisibilityChanged(bool /*isVisible*/) {}
  /// Sets the tint, which combines that of a layer and that of the object. Called for each layer. A node that
  /// belongs to a layer is called only for that one.
  virtual void ApplyLayerColor(const SceneLayer&, const Tint&) {}
  /// Plays an animation from its start. If `progress` isn't negative, shows the animation's pose at this
  /// progress (0 to 1) instead.
  virtual void Animate(const std::string& /*animation*/, float /*progress*/) {}
  virtual void SetVariables(const ObjectVariables&) {}
  /// Returns the bounding box of everything visible in the node, in world coordinates. Returns nothing if
  /// nothing is visible.
  virtual std::optional<Rect> GetBounds() const { return {}; }
  /// Whether a visible part of the node is at this point, given in world coordinates.
  virtual bool HitTest(Vec2 /*point*/) { return false; }
  virtual void Update(float /*seconds*/) {}
  /// Whether the node must be drawn to a floating-point target, because its blend mode produces color values
  /// outside of 0 to 1.
  virtual bool NeedsFloatTarget() const { return false; }
  /// Draws the node's content on that layer. `toWorld` converts coordinates of the node's container to world
  /// coordinates.
  virtual void Draw(Painter&, const SceneLayer&, const Affine& /*toWorld*/) const {}

  /// Calls `OnVisibilityChanged` if the visibility differs from that of the last call.
  virtual void UpdateVisibility(bool isVisible) {
    if (isVisible == wasVisible) return;
    wasVisible = isVisible;
    OnVisibilityChanged(isVisible);
  }

 protected:
  /// Visibility at the last call of `UpdateVisibility`.
  bool wasVisible = false;

 private:
  bool active = true;
};

}  // namespace Plotvane
