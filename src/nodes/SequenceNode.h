#pragma once

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// Shows its children one after another, like the pages of a flipbook.
class SequenceNode : public TransformNode {
 public:
  struct Frame {
    NodeDescriptionPtr node;
    /// How long the node is shown, in seconds.
    float delay = 0;

    static constexpr auto Fields = Members(Field{"node", &Frame::node}, Field{"delay", &Frame::delay});
  };
  struct Description : NodeDescription {
    std::vector<Frame> frames;
    /// If false, nothing is shown after the last frame.
    bool loop = true;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"frames", &Description::frames}, Field{"loop", &Description::loop});
  };

  static void Register(NodeRegistry& registry);

  explicit SequenceNode(const Description& description);

  /// Also restarts the sequence, unless it loops.
  void SetActive(bool value) override;
  Node& AddChild(std::unique_ptr<Node> child) override;
  // These functions do nothing, because `Update` selects which child is shown.
  void ShowChild(Node&) override {}
  void HideAllExcept(std::span<const Node* const>) override {}
  void Update(float seconds) override;

 private:
  /// Returns null during a frame without a node and after the last frame.
  Node* FindCurrentNode() const;

  std::vector<Frame> frames;
  bool loop;
  /// Total duration of all frames.
  float duration = 0;
  float time = 0;
};

}  // namespace Plotvane::Scene2DNodes
