#pragma once

#include <memory>
#include <set>
#include <span>

#include "scene/Node.h"
#include "story/Scene2DData.h"

namespace Plotvane::Scene2DNodes {

/// A container that moves, rotates, scales, flips and hides its children together.
class TransformNode : public Node {
 public:
  struct Description : NodeDescription {
    float x = 0, y = 0, scale = 1;
    std::vector<NodeDescriptionPtr> children;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"x", &Description::x}, Field{"y", &Description::y}, Field{"scale", &Description::scale},
                Field{"children", &Description::children});
  };

  static void Register(NodeRegistry& registry);

  Vec2 position;
  /// The counterclockwise rotation in degrees.
  float rotation = 0;
  float scale = 1;
  bool flipX = false;

  /// Applies the position and scale of an updated description. Values that are equal in both descriptions are
  /// skipped, because commands may have changed them on the node.
  void ApplyTransformChanges(const auto& previous, const auto& updated) {
    if (updated.x != previous.x) position.x = updated.x;
    if (updated.y != previous.y) position.y = updated.y;
    if (updated.scale != previous.scale) scale = updated.scale;
  }
  virtual void ResetTransform();

  virtual Node& AddChild(std::unique_ptr<Node> child);
  const std::vector<std::unique_ptr<Node>>& Children() const { return children; }
  /// Shows a child. Called for each child that the object's variables select: for example, the hat that a
  /// character wears.
  virtual void ShowChild(Node& child) { child.SetActive(true); }
  /// Hides each child that isn't in `visibleChildren`, together with its descendants. Their animations
  /// restart when they are shown again.
  virtual void HideAllExcept(std::span<const Node* const> visibleChildren);
  void HideDescendants();
  /// Removes all descendants whose ids aren't in `idsToKeep`. Removing a container also removes its children.
  void PruneChildren(const std::set<std::string>& idsToKeep);
  void RemoveChildren() { children.clear(); }

  /// Searches only the direct children. Returns null if none has this id.
  Node* FindChild(std::string_view id) const;
  /// Searches this node and its descendants. Returns null if no node has this id.
  Node* FindNode(std::string_view id);
  /// Returns the root node of the scene object.
  TransformNode& Root();

  /// The camera of the node's scene; null if the node isn't in a scene.
  virtual const SceneCamera* FindCamera() const { return parent ? parent->FindCamera() : nullptr; }
  /// Returns null if the scene has no layer with this name.
  const SceneLayer* FindSceneLayer(std::string_view name) const;
  /// Returns the transform from coordinates in this container to world coordinates. It depends on the layer,
  /// because of the parallax.
  virtual Affine LocalToWorld(const SceneLayer& layer) const;

  void ApplyLayerColor(const SceneLayer& tintedLayer, const Tint& combinedTint) override;
  void Animate(const std::string& animation, float progress) override;
  void SetVariables(const ObjectVariables& variables) override;
  std::optional<Rect> GetBounds() const override;
  bool HitTest(Vec2 worldPosition) override;
  void Update(float seconds) override;
  bool NeedsFloatRenderTarget() const override;
  void Draw(Painter&, const SceneLayer&, const Affine& parentToWorld) const override;
  void UpdateEffectiveVisibility(bool isVisible) override;

 protected:
  /// Returns the transform from coordinates in this container to those of the parent.
  virtual Affine LocalTransform() const;

 private:
  std::vector<std::unique_ptr<Node>> children;
};

}  // namespace Plotvane::Scene2DNodes

namespace Plotvane {
using Scene2DNodes::TransformNode;
}
