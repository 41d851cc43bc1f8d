#pragma once

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {

/// A flip-book: shows one of its nodes after another.
class SequenceNode : public TransformNode {
 public:
  struct Frame {
    NodeDescriptionPtr node;
    /// How long it is shown, in seconds.
    float delay = 0;

    static constexpr auto Fields() {
      return Members(Field{"node", &Frame::node}, Field{"delay", &Frame::delay});
    }
  };
  struct Description : NodeDescription {
    std::vector<Frame> frames;
    /// Without it, nothing is shown after the last frame.
    bool loop = true;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"frames", &Description::frames}, Field{"loop", &Description::loop});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit SequenceNode(const Description& description);

  /// A sequence that doesn't loop starts again when it is shown again.
  void SetActive(bool value) override;
  Node& AddChild(std::unique_ptr<Node> child) override;
  // Which of its nodes is shown is for the sequence alone to say.
  void ShowChild(Node&) override {}
  void HideOthers(std::span<const Node* const>) override {}
  void Update(float seconds) override;

 private:
  /// Null between and behind the frames.
  Node* CurrentNode() const;

  std::vector<Frame> frames;
  bool loop;
  float duration = 0;
  float time = 0;
};

}  // namespace Plotvane::Scene2DNodes
