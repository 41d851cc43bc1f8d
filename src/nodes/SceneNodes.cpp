#include "nodes/SceneNodes.h"

#include "nodes/AnimationNode.h"
#include "nodes/BreathNode.h"
#include "nodes/CameraAlphaNode.h"
#include "nodes/DragonbonesAnchorNode.h"
#include "nodes/DragonbonesNode.h"
#include "nodes/DragonbonesSkinNode.h"
#include "nodes/DragonbonesTagsNode.h"
#include "nodes/DragonbonesVariantsNode.h"
#include "nodes/ImageNode.h"
#include "nodes/ImageScrollNode.h"
#include "nodes/ParticlesNode.h"
#include "nodes/SequenceNode.h"
#include "nodes/SpineNode.h"
#include "nodes/SpineSkinNode.h"
#include "nodes/TextNode.h"
#include "nodes/VariantsNode.h"
#include "nodes/VideoNode.h"
#include "scene/AnchorNode.h"

namespace Plotvane {
namespace {

using namespace Scene2DNodes;

/// Every kind of node there is.
void RegisterNodes(NodeKinds kinds) {
  TransformNode::Register(kinds);
  VariantsNode::Register(kinds);
  SequenceNode::Register(kinds);
  AnchorNode::Register(kinds);
  BreathNode::Register(kinds);
  CameraAlphaNode::Register(kinds);
  const auto characters = std::make_shared<DragonbonesNode::ParsedFileCache>();
  DragonbonesNode::Register(kinds, characters);
  DragonbonesSkinNode::Register(kinds, characters);
  DragonbonesAnchorNode::Register(kinds);
  DragonbonesVariantsNode::Register(kinds);
  DragonbonesTagsNode::Register(kinds);
  ImageNode::Register(kinds);
  ImageScrollNode::Register(kinds);
  VideoNode::Register(kinds);
  TextNode::Register(kinds);
  ParticlesNode::Register(kinds);
  SpineNode::Register(kinds);
  SpineSkinNode::Register(kinds);
  AnimationNode::Register(kinds);
}

}  // namespace

void RegisterNodeDescriptions(RecordTypes& types) {
  NodeFactories unused;
  RegisterNodes({types, unused});
}

std::shared_ptr<Scene2D> CreateScene2D(Engine& engine, Media& media, std::shared_ptr<const Font> font,
                                       Random& random, VideoPlayers* videos) {
  RecordTypes unused;
  NodeFactories factories;
  RegisterNodes({unused, factories});
  return std::make_shared<Scene2D>(
      SceneServices{engine, media, *media.graphics, random, std::move(font), videos}, std::move(factories));
}

}  // namespace Plotvane
