#pragma once

#include <string>

#include "nodes/DragonbonesNode.h"
#include "scene/AnchorNode.h"

namespace Plotvane::Scene2DNodes {

/// An anchor that is attached to a bone of a `DragonbonesNode` in the same object.
class DragonbonesAnchorNode : public AnchorNode {
 public:
  struct Description : NodeDescription {
    /// Id of the `DragonbonesNode` that has the bone.
    std::string dragonbonesID;
    std::string bone;
    /// The scale of objects that are moved to the anchor, relative to the object that contains the anchor.
    float scale = 1;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"bone", &Description::bone},
                Field{"scale", &Description::scale});
  };

  static void Register(NodeRegistry& registry);

  explicit DragonbonesAnchorNode(const Description& description);

  /// Returns the layer of the `DragonbonesNode`, or null if the object doesn't contain that node.
  const SceneLayer* GetLayer() const override;
  Vec2 GetWorldPosition() const override;
  /// Returns the scale of the anchor's object. The anchor's own scale is ignored, so it doesn't affect the
  /// zoom of a camera that moves to the anchor.
  float GetWorldScale() const override;

 private:
  DragonbonesNode* FindCharacter() const;

  std::string dragonbonesID, bone;
};

}  // namespace Plotvane::Scene2DNodes
