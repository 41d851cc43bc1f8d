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

/// The variables of one placed object. Stories set them to choose variants and texts.
using ObjectVariables = std::map<std::string, std::string>;

/// Anything that stands in the scene: a picture, a text, or a container of other nodes. A node lives as long
/// as the container that holds it. Nodes are drawn in the order of the tree, later ones over earlier ones,
/// and what is hidden is neither drawn nor hit.
///
/// A node that acts on another one of its object looks for it with `FindInSameObject`.
class Node {
 public:
  Node() = default;
  virtual ~Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  /// Of the description from which the node was built.
  std::string id;
  /// Where the node was put in.
  Scene2DNodes::TransformNode* parent = nullptr;
  /// The layer that the node paints on; null for a node that paints nothing itself.
  const SceneLayer* layer = nullptr;

  bool IsActive() const { return active; }
  /// Shows or hides the node with all that is in it.
  ///
  /// Whenever its object is built, also when that only brings it in line with new variables, every node that
  /// is to be shown hears `true`, in the order of the tree: what acts on other nodes does so then, and what
  /// plays once begins anew.
  virtual void SetActive(bool value) { active = value; }
  /// Called at the end of a frame in which the node was shown or hidden, by itself or with one of its
  /// containers. For nodes that run only while they are visible, such as videos. New nodes are invisible.
  virtual void OnVisibilityChanged(bool /*isVisible*/) {}
  /// Called only for the node's own layer.
  virtual void ApplyLayerColor(const SceneLayer&, const Tint&) {}
  /// Plays an animation from its start, or with a progress of 0 or more shows the pose at that part of it.
  virtual void Animate(const std::string& /*animation*/, float /*progress*/) {}
  virtual void SetVariables(const ObjectVariables&) {}
  /// The box around what is shown, in the world; none when nothing is.
  virtual std::optional<Rect> GetBounds() const { return {}; }
  /// Whether something shown lies at that point of the world.
  virtual bool HitTest(Vec2 /*point*/) { return false; }
  virtual void Update(float /*seconds*/) {}
  /// Whether the node must be drawn to a floating-point target, because its blend mode produces color values
  /// outside of 0 to 1.
  virtual bool NeedsFloatTarget() const { return false; }
  /// Paints what the node has on that layer; `toWorld` maps the coordinates of its container.
  virtual void Draw(Painter&, const SceneLayer&, const Affine& /*toWorld*/) const {}

  /// Calls `OnVisibilityChanged` if the visibility differs from that of the last call.
  virtual void UpdateVisibility(bool isVisible) {
    if (isVisible != wasVisible) OnVisibilityChanged(wasVisible = isVisible);
  }

 protected:
  bool wasVisible = false;

 private:
  bool active = true;
};

}  // namespace Plotvane
