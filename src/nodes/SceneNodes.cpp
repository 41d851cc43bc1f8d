/*
 * Runs one list of node types for two purposes. The list fills a `RecordTypes` with description
 * formats and a `NodeFactories` with creation functions. `RegisterNodeDescriptions` keeps only the
 * formats, while `CreateScene2D` keeps only the factories and moves them into the new scene.
 * Because both go through `RegisterNodes`, the types that can be read and the types that can be
 * created stay in step.
 */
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

/// Registers all node types, such as images, texts and characters: the format of each type's description in
/// story files, and the function that creates the node.
void RegisterNodes(NodeRegistry registry) {
  TransformNode::Register(registry);
  VariantsNode::Register(registry);
  SequenceNode::Register(registry);
  AnchorNode::Register(registry);
  BreathNode::Register(registry);
  CameraAlphaNode::Register(registry);
  // Passed to both registrations below, so that they use the same cache. Each run of this list
  // creates a new one, so two scenes don't share it.
  const auto parsedFiles = std::make_shared<DragonbonesNode::ParsedFileCache>();
  DragonbonesNode::Register(registry, parsedFiles);
  DragonbonesSkinNode::Register(registry, parsedFiles);
  DragonbonesAnchorNode::Register(registry);
  DragonbonesVariantsNode::Register(registry);
  DragonbonesTagsNode::Register(registry);
  ImageNode::Register(registry);
  ImageScrollNode::Register(registry);
  VideoNode::Register(registry);
  TextNode::Register(registry);
  ParticlesNode::Register(registry);
  SpineNode::Register(registry);
  SpineSkinNode::Register(registry);
  AnimationNode::Register(registry);
}

}  // namespace

void RegisterNodeDescriptions(RecordTypes& types) {
  // Filled only because the list always writes to both targets; discarded on return.
  NodeFactories unusedFactories;
  RegisterNodes({types, unusedFactories});
}

std::shared_ptr<Scene2D> CreateScene2D(Engine& engine, Media& media, std::shared_ptr<const Font> font,
                                       Random& random, VideoPlayers* videos) {
  RecordTypes unusedTypes;
  NodeFactories factories;
  RegisterNodes({unusedTypes, factories});
  // `media.graphics` is dereferenced here, so it must not be null.
  return std::make_shared<Scene2D>(
      SceneServices{engine, media, *media.graphics, random, std::move(font), videos}, std::move(factories));
}

}  // namespace Plotvane
