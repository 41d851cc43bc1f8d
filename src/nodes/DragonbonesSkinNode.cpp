#include "nodes/DragonbonesSkinNode.h"

#include "scene/FindInSameObject.h"

namespace Plotvane::Scene2DNodes {

using Skeletons::Dragonbones::DragonbonesLoader;

namespace {

std::unique_ptr<Node> CreateNode(const DragonbonesSkinNode::Description& description,
                                 const NodeContext& context) {
  auto skin = context.resources.Get<const DragonbonesSkinNode::DragonBonesData>(
      DragonbonesLoader::MakeResourceKey(description.path, description.atlasPaths));
  return skin ? std::make_unique<DragonbonesSkinNode>(description, std::move(skin)) : nullptr;
}

}  // namespace

void DragonbonesSkinNode::Register(NodeRegistry& registry,
                                   const std::shared_ptr<DragonbonesNode::ParsedFileCache>& files) {
  const auto requestResources = [files](const Description& description, IResourceRequests& requests,
                                        const SceneServices& services) {
    requests.Request<DragonbonesLoader>(
        DragonbonesLoader::MakeResourceKey(description.path, description.atlasPaths), services.media, files);
  };
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.DragonbonesSkinNode+Description",
                            {.createNode = CreateNode, .requestResources = requestResources});
}

void DragonbonesSkinNode::SetActive(bool value) {
  Node::SetActive(value);
  if (!value) return;
  DragonbonesNode* const character = FindInSameObject<DragonbonesNode>(*this, dragonbonesID);
  if (character) character->ApplySkin(skin);
}

}  // namespace Plotvane::Scene2DNodes
