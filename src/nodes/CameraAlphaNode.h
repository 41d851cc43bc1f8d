#pragma once

#include <string>
#include <vector>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

/// Fades pictures of the same object in or out while the camera zooms.
class CameraAlphaNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Ids of pictures, and of containers whose own pictures are meant.
    std::vector<std::string> targets;
    /// Between these two zooms of the camera the alpha goes from one value to the other; beyond them it
    /// stays.
    float scaleFrom = 0, scaleAlphaFrom = 0;
    float scaleTo = 0, scaleAlphaTo = 0;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"targets", &Description::targets}, Field{"scaleFrom", &Description::scaleFrom},
                     Field{"scaleAlphaFrom", &Description::scaleAlphaFrom},
                     Field{"scaleTo", &Description::scaleTo},
                     Field{"scaleAlphaTo", &Description::scaleAlphaTo});
    }
  };

  static void Register(NodeRegistry& registry);

  explicit CameraAlphaNode(const Description& description) : description(description) {}

  /// A page of a flip-book is shown and hidden, but never updated.
  void SetActive(bool value) override;
  void Update(float seconds) override;

 private:
  Description description;
};

}  // namespace Plotvane::Scene2DNodes
