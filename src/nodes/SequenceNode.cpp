#include "nodes/SequenceNode.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Scene2DNodes {

SequenceNode::SequenceNode(const Description& description)
    : frames(description.frames), loop(description.loop) {
  for (const Frame& frame : frames) duration += frame.delay;
}

void SequenceNode::SetActive(bool value) {
  TransformNode::SetActive(value);
  if (!loop) time = 0;
}

Node& SequenceNode::AddChild(std::unique_ptr<Node> child) {
  child->SetActive(false);
  return TransformNode::AddChild(std::move(child));
}

void SequenceNode::Update(float seconds) {
  time += seconds;
  if (loop)
    time = duration < 0.001F ? 0 : std::clamp(time - duration * std::floor(time / duration), 0.0F, duration);
  const Node* current = CurrentNode();
  TransformNode::ShowOnly({&current, 1});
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
