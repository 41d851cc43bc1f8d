#pragma once

#include <string>

#include "nodes/DragonbonesNode.h"
#include "scene/AnchorNode.h"

namespace Plotvane::Scene2DNodes {

/// A point that rides on a bone of a character in the same object.
class DragonbonesAnchorNode : public AnchorNode {
 public:
  struct Description : NodeDescription {
    /// The id of the character.
    std::string dragonbonesID;
    std::string bone;
    /// Of an object that is put there, besides that of this one.
    float scale = 1;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"bone", &Description::bone},
                     Field{"scale", &Description::scale});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit DragonbonesAnchorNode(const Description& description);

  /// That of the character.
  const SceneLayer* GetLayer() const override;
  Vec2 GetWorldPosition() const override;
  float GetWorldScale() const override;

 private:
  /// The id of the character, and the name of its bone.
  std::string target, bone;
};

}  // namespace Plotvane::Scene2DNodes
