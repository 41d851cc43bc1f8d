#include "nodes/SceneNodes.h"

#include "media/TextureLoader.h"
#include "nodes/ImageNode.h"
#include "nodes/ImageScrollNode.h"
#include "nodes/SequenceNode.h"
#include "nodes/TextNode.h"
#include "nodes/VariantsNode.h"
#include "scene/AnchorNode.h"
#include "story/RecordTypes.h"

namespace Plotvane {

using namespace Scene2DNodes;

void RegisterNodeDescriptions(RecordTypes& types) {
  types.Add<TransformNode::Description>("Plotvane.Player.Scene2DNodes.TransformNode+Description");
  types.Add<VariantsNode::Description>("Plotvane.Player.Scene2DNodes.VariantsNode+Description");
  types.Add<SequenceNode::Description>("Plotvane.Player.Scene2DNodes.SequenceNode+Description");
  types.Add<SequenceNode::Frame>("Plotvane.Player.Scene2DNodes.SequenceNode+Frame");
  types.Add<AnchorNode::Description>("Plotvane.Player.Scene2DNodes.AnchorNode+Description");
  types.Add<ImageNode::Description>("Plotvane.Player.Scene2DNodes.ImageNode+Description");
  types.Add<ImageScrollNode::Description>("Plotvane.Player.Scene2DNodes.ImageScrollNode+Description");
  types.Add<TextNode::Description>("Plotvane.Player.Scene2DNodes.TextNode+Description");
}

namespace {

/// How many pictures that were lately shown outlive a change of state, for the
/// next one to need them.
constexpr int KeptPictures = 3;

/// Puts a new node on the layer that its description names. A layer that the
/// scene doesn't have gives no node.
std::unique_ptr<Node> OnLayer(const std::string& name, const TransformNode& parent,
                              std::unique_ptr<Node> node) {
  node->layer = parent.FindLayer(name);
  return node->layer ? std::move(node) : nullptr;
}

/// The kinds that show a picture file.
template <class Picture>
NodeFactory<typename Picture::Description> PictureFactory(Media& media) {
  using Description = typename Picture::Description;
  return {
      .createNode = [&media](const Description& description, const TransformNode& parent,
                             IResources& resources) -> std::unique_ptr<Node> {
        TexturePtr texture = media.graphics->White();
        if (!description.path.empty()) {
          texture = resources.Get<Texture>({description.path});
          if (!texture) return nullptr;
          texture->SetWrap(WrapMode::Clamp);
        }
        return OnLayer(description.layer, parent,
                       std::make_unique<Picture>(*media.graphics, description, texture));
      },
      .requestResources =
          [&media](const Description& description, IResourceRequests& requests) {
            requests.SetCapacity<TextureLoader>(KeptPictures);
            if (!description.path.empty()) requests.Request<TextureLoader>({description.path}, media);
          },
  };
}

}  // namespace

std::shared_ptr<Scene2D> CreateScene2D(Engine& engine, Media& media, std::shared_ptr<const Font> font,
                                       Random& random) {
  NodeFactories factories;
  factories.Register<TransformNode::Description>({
      .createNode =
          [](auto& description, auto&, auto&) {
            auto node = std::make_unique<TransformNode>();
            node->position = {description.x, description.y};
            node->scale = description.scale;
            return node;
          },
      .getChildDescriptions = [](auto& description, auto&) { return description.children; },
  });
  factories.Register<VariantsNode::Description>({
      .createNode = [](auto&, auto&, auto&) { return std::make_unique<TransformNode>(); },
      .getChildDescriptions = [](auto& description, auto& variables) -> NodeDescriptions {
        return {VariantsNode::Chosen(description, variables)};
      },
  });
  factories.Register<SequenceNode::Description>({
      .createNode = [](auto& description, auto&,
                       auto&) { return std::make_unique<SequenceNode>(description); },
      .getChildDescriptions =
          [](auto& description, auto&) {
            NodeDescriptions nodes;
            for (const SequenceNode::Frame& frame : description.frames) nodes.push_back(frame.node);
            return nodes;
          },
  });
  factories.Register<AnchorNode::Description>({
      .createNode = [](auto& description, auto& parent, auto&) -> std::unique_ptr<Node> {
        auto node = std::make_unique<AnchorNode>();
        node->position = {description.x, description.y};
        node->scale = description.scale;
        return OnLayer(description.layer, parent, std::move(node));
      },
  });
  factories.Register<ImageNode::Description>(PictureFactory<ImageNode>(media));
  factories.Register<ImageScrollNode::Description>(PictureFactory<ImageScrollNode>(media));
  factories.Register<TextNode::Description>({
      .createNode = [&media, font](auto& description, auto& parent, auto&) -> std::unique_ptr<Node> {
        if (description.fontSize < 1) return nullptr;
        return OnLayer(description.layer, parent,
                       std::make_unique<TextNode>(*media.graphics, font, description));
      },
  });
  return std::make_shared<Scene2D>(engine, *media.graphics, random, std::move(factories));
}

}  // namespace Plotvane
