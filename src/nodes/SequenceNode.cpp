#include "nodes/SequenceNode.h"

#include <cmath>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

NodeDescriptions GetChildDescriptions(const SequenceNode::Description& description, const ObjectVariables&) {
  NodeDescriptions nodes;
  for (const SequenceNode::Frame& frame : description.frames) nodes.push_back(frame.node);
  return nodes;
}

/// Wraps the time of a looping sequence to the range from 0 to `duration`. Excludes `duration` itself, at
/// which no frame would be shown.
float WrapTime(float time, float duration) {
  constexpr float MinDuration = 0.001F;
  if (duration < MinDuration) return 0;
  return std::fmod(time, duration);
}

}  // namespace

void SequenceNode::Register(NodeRegistry& registry) {
  registry.types.Add<Frame>("Plotvane.Player.Scene2DNodes.SequenceNode+Frame");
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SequenceNode+Description",
      {
          .createNode = [](auto& description, auto&) { return std::make_unique<SequenceNode>(description); },
          .getChildDescriptions = GetChildDescriptions,
      });
}

SequenceNode::SequenceNode(const Description& description)
    : frames(description.frames), loop(description.loop) {
  for (const Frame& frame : frames) duration += frame.delay;
}

void SequenceNode::SetActive(bool value) {
  if (!loop) time = 0;
  TransformNode::SetActive(value);
}

Node& SequenceNode::AddChild(std::unique_ptr<Node> child) {
  // Add the child before hiding it: `SetActive` of some nodes searches the object for other nodes.
  Node& added = TransformNode::AddChild(std::move(child));
  added.SetActive(false);
  return added;
}

// Shows the child of the current frame and hides all others.
void SequenceNode::Update(float seconds) {
  time += seconds;
  if (loop) time = WrapTime(time, duration);
  const Node* const current = FindCurrentNode();
  for (const auto& child : Children()) {
    const bool isCurrent = child.get() == current;
    if (child->IsActive() != isCurrent) child->SetActive(isCurrent);
  }
}

Node* SequenceNode::FindCurrentNode() const {
  float frameStart = 0;
  for (const Frame& frame : frames) {
    const float frameEnd = frameStart + frame.delay;
    if (frameStart <= time && time < frameEnd) return frame.node ? FindChild(frame.node->id) : nullptr;
    frameStart = frameEnd;
  }
  return nullptr;
}

}  // namespace Plotvane::Scene2DNodes
