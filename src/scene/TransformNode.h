#pragma once

#include <memory>
#include <set>
#include <span>

#include "scene/Node.h"
#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// A node that holds others and places, turns, scales, mirrors and hides them together.
class TransformNode : public Node {
 public:
  struct Description : NodeDescription {
    float x = 0, y = 0, scale = 1;
    std::vector<NodeDescriptionPtr> children;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"x", &Description::x}, Field{"y", &Description::y},
                     Field{"scale", &Description::scale}, Field{"children", &Description::children});
    }
  };

  /// Registers this type of node.
  static void Register(NodeRegistry& registry);

  Vec2 position;
  /// Counter-clockwise, in degrees.
  float rotation = 0;
  float scale = 1;
  bool flipX = false;

  /// Goes where another description places the node, as far as it says something else than the one before.
  void Follow(const auto& old, const auto& now) {
    if (now.x != old.x) position.x = now.x;
    if (now.y != old.y) position.y = now.y;
    if (now.scale != old.scale) scale = now.scale;
  }
  /// Back to the origin at the node's own size.
  virtual void ResetTransform();

  virtual Node& AddChild(std::unique_ptr<Node> child);
  const std::vector<std::unique_ptr<Node>>& Children() const { return children; }
  /// The object's description names the child for the moment.
  virtual void ShowChild(Node& child) { child.SetActive(true); }
  /// It names no others than these: the rest is hidden with all that is in it, so that each node starts anew
  /// when it is shown again.
  virtual void HideOthers(std::span<const Node* const> named);
  /// Hides every node of the tree below.
  void HideAll();
  /// Removes every node of the tree below whose id is not in the set, with all that it holds.
  void PruneChildren(const std::set<std::string>& keep);
  void Clear() { children.clear(); }

  /// The first direct child with that id.
  Node* FindChild(std::string_view id) const;
  /// This node or the first one below it with that id.
  Node* FindNode(std::string_view id);
  /// The top container of the placed object to which this one belongs.
  TransformNode& Root();

  /// The camera of the scene in which the node stands; null outside of one.
  virtual const SceneCamera* Camera() const { return parent ? parent->Camera() : nullptr; }
  /// Null for a name that is not one of the scene's layers.
  const SceneLayer* FindLayer(std::string_view name) const;
  /// From the coordinates of the nodes in here to the world.
  virtual Affine ToWorld(const SceneLayer& layer) const;

  void ApplyLayerColor(const SceneLayer&, const Tint&) override;
  void Animate(const std::string& animation, float progress) override;
  void SetVariables(const ObjectVariables&) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 point) override;
  void Update(float seconds) override;
  bool NeedsFloatTarget() const override;
  void Draw(Painter&, const SceneLayer&, const Affine& toWorld) const override;
  void UpdateVisibility(bool isVisible) override;

 protected:
  /// From the coordinates of the nodes in here to those of the container around.
  virtual Affine Placed() const;

 private:
  std::vector<std::unique_ptr<Node>> children;
};

}  // namespace Plotvane::Scene2DNodes

namespace Plotvane {
using Scene2DNodes::TransformNode;
}
