#pragma once

#include <string>
#include <vector>

#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {

/// Makes the alpha of images in the same object depend on the camera's zoom.
class CameraAlphaNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Ids of images or containers. A container stands for all images that are its direct children.
    std::vector<std::string> targets;
    /// The alpha is `scaleAlphaFrom` at the zoom `scaleFrom` and `scaleAlphaTo` at the zoom `scaleTo`. It's
    /// interpolated between these zooms and constant beyond them.
    float scaleFrom = 0, scaleAlphaFrom = 0;
    float scaleTo = 0, scaleAlphaTo = 0;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"targets", &Description::targets}, Field{"scaleFrom", &Description::scaleFrom},
                Field{"scaleAlphaFrom", &Description::scaleAlphaFrom},
                Field{"scaleTo", &Description::scaleTo}, Field{"scaleAlphaTo", &Description::scaleAlphaTo});
  };

  static void Register(NodeRegistry& registry);

  explicit CameraAlphaNode(const Description& description) : description(description) {}

  /// Also sets the alpha, because `Update` isn't called for nodes inside of a `SequenceNode`.
  void SetActive(bool value) override;
  void Update(float seconds) override;

 private:
  float AlphaAtZoom(float zoom) const;

  Description description;
};

}  // namespace Plotvane::Scene2DNodes
