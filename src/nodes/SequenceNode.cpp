#include "nodes/SequenceNode.h"

#include <algorithm>
#include <cmath>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

void SequenceNode::Register(NodeRegistry& registry) {
  registry.types.Add<Frame>("Plotvane.Player.Scene2DNodes.SequenceNode+Frame");
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.SequenceNode+Description",
      {
          .createNode = [](auto& description, auto&) { return std::make_unique<SequenceNode>(description); },
          .getChildDescriptions =
              [](auto& description, auto&) {
                NodeDescriptions nodes;
                for (const Frame& frame : description.frames) nodes.push_back(frame.node);
                return nodes;
              },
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
  // What is hidden may look around from its place, so it must have one.
  Node& added = TransformNode::AddChild(std::move(child));
  added.SetActive(false);
  return added;
}

void SequenceNode::Update(float seconds) {
  time += seconds;
  if (loop)
    time = duration < 0.001F ? 0 : std::clamp(time - duration * std::floor(time / duration), 0.0F, duration);
  const Node* current = CurrentNode();
  for (const auto& child : Children()) {
    const bool isShown = child.get() == current;
    if (child->IsActive() != isShown) child->SetActive(isShown);
  }
}

Node* SequenceNode::CurrentNode() const {
  float start = 0;
  for (const Frame& frame : frames) {
    const float end = start + frame.delay;
    if (start <= time && time < end) return frame.node ? FindChild(frame.node->id) : nullptr;
    start = end;
  }
  return nullptr;
}

}  // namespace Plotvane::Scene2DNodes
