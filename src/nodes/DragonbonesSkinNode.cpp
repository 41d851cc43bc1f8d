#include "nodes/DragonbonesSkinNode.h"

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {

using Skeletons::Dragonbones::DragonbonesLoader;

void DragonbonesSkinNode::Register(NodeRegistry& registry,
                                   const std::shared_ptr<DragonbonesNode::ParsedFileCache>& files) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.DragonbonesSkinNode+Description",
      {
          .createNode = [](auto& description, auto& context) -> std::unique_ptr<Node> {
            auto data = context.resources.template Get<const DragonBonesData>(
                DragonbonesLoader::Key(description.path, description.atlasPaths));
            return data ? std::make_unique<DragonbonesSkinNode>(description, std::move(data)) : nullptr;
          },
          .requestResources =
              [files](auto& description, auto& requests, auto& services) {
                requests.template Request<DragonbonesLoader>(
                    DragonbonesLoader::Key(description.path, description.atlasPaths), services.media, files);
              },
      });
}

void DragonbonesSkinNode::SetActive(bool value) {
  Node::SetActive(value);
  DragonbonesNode* character = value ? FindInSameObject<DragonbonesNode>(*this, target) : nullptr;
  if (character) character->ApplySkin(data);
}

}  // namespace Plotvane::Scene2DNodes
