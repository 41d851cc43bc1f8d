#pragma once

#include <memory>
#include <string>
#include <vector>

#include "nodes/DragonbonesNode.h"

namespace Plotvane::Scene2DNodes {

/// Dresses a character of the same object in the clothes of another skeleton file, whenever the object is
/// built. They stay on until others take their place.
class DragonbonesSkinNode : public Node {
 public:
  struct Description : NodeDescription {
    /// The id of the character.
    std::string dragonbonesID;
    /// Of the skeleton file.
    std::string path;
    /// Without them, the file beside it.
    std::vector<std::string> atlasPaths;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"dragonbonesID", &Description::dragonbonesID}, Field{"path", &Description::path},
                     Field{"atlasPaths", &Description::atlasPaths});
    }
  };

  using DragonBonesData = DragonbonesNode::DragonBonesData;

  static void Register(NodeRegistry& registry,
                       const std::shared_ptr<DragonbonesNode::ParsedFileCache>& files);

  DragonbonesSkinNode(const Description& description, std::shared_ptr<const DragonBonesData> data)
      : target(description.dragonbonesID), data(std::move(data)) {}

  void SetActive(bool value) override;

 private:
  /// The id of the character.
  std::string target;
  std::shared_ptr<const DragonBonesData> data;
};

}  // namespace Plotvane::Scene2DNodes
