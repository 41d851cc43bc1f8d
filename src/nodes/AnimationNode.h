#pragma once

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

class SpineNode;

/// Plays an animation of a `SpineNode` in the same object, whenever the object is built or updated.
class AnimationNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Id of the `SpineNode` that plays the animation, and the name of the animation.
    std::string targetID, animation;
    std::int32_t track = 0;
    /// Stored in story files, but has no effect: animations are always applied at full weight.
    float weight = 1;
    float speed = 1;
    /// Duration of the crossfade from the previous animation on the track, in seconds.
    float mix = 0;
    bool loop = true;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"targetID", &Description::targetID}, Field{"animation", &Description::animation},
                Field{"track", &Description::track}, Field{"weight", &Description::weight},
                Field{"speed", &Description::speed}, Field{"mix", &Description::mix},
                Field{"loop", &Description::loop});
  };

  static void Register(NodeRegistry& registry);

  explicit AnimationNode(const Description& description) : description(description) {}

  void SetActive(bool value) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
