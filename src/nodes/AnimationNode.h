#pragma once

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

class SpineNode;

/// Lets a character of the same object play an animation whenever that object is built or brought in line.
class AnimationNode : public Node {
 public:
  struct Description : NodeDescription {
    std::string targetID, animation;
    std::int32_t track = 0;
    /// Stored, but without effect: a track plays wholly.
    float weight = 1;
    float speed = 1, mix = 0;
    bool loop = true;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"targetID", &Description::targetID}, Field{"animation", &Description::animation},
                     Field{"track", &Description::track}, Field{"weight", &Description::weight},
                     Field{"speed", &Description::speed}, Field{"mix", &Description::mix},
                     Field{"loop", &Description::loop});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit AnimationNode(const Description& description) : description(description) {}

  void SetActive(bool value) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
