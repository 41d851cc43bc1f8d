#pragma once

#include <memory>
#include <string>
#include <vector>

#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Applies the skin of another skeleton file to a `DragonbonesNode` in the same object, whenever the object
/// is built or updated. The skin stays until another one replaces it.
class DragonbonesSkinNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Id of the `DragonbonesNode` that receives the skin.
    std::string dragonbonesID;
    /// Path of the skeleton file that contains the skin.
    std::string path;
    /// Paths of the atlas files. If empty, the atlas file next to the skeleton file is used.
    std::vector<std::string> atlasPaths;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"path", &Description::path},
                Field{"atlasPaths", &Description::atlasPaths});
  };

  using DragonBonesData = DragonbonesNode::DragonBonesData;

  static void Register(NodeRegistry& registry,
                       const std::shared_ptr<DragonbonesNode::ParsedFileCache>& files);

  DragonbonesSkinNode(const Description& description, std::shared_ptr<const DragonBonesData> skin)
      : dragonbonesID(description.dragonbonesID), skin(std::move(skin)) {}

  void SetActive(bool value) override;

 private:
  std::string dragonbonesID;
  std::shared_ptr<const DragonBonesData> skin;
};

}  // namespace Plotvane::Scene2DNodes
