#pragma once

#include <string>

#include "base/Random.h"
#include "nodes/ImageNode.h"

namespace Plotvane::Scene2DNodes {

/// Makes parts of an image in the same object sway, for example to show a character breathing. Each channel
/// of a height map has its own oscillation, and the channel's value at a point of the image determines how
/// far that point moves.
class BreathNode : public Node {
 public:
  struct Description : NodeDescription {
    /// Id of the `ImageNode` that sways.
    std::string target;
    /// Path of the height map.
    std::string heightmap;
    /// For each channel (red, green, blue, alpha): the maximum offset, as a fraction of the image's width and
    /// height, and the speed of the oscillation, in units of 2 radians per second.
    float weightRX = 0, weightRY = 0, speedR = 1;
    float weightGX = 0, weightGY = 0, speedG = 1;
    float weightBX = 0, weightBY = 0, speedB = 1;
    float weightAX = 0, weightAY = 0, speedA = 1;

    using Base = NodeDescription;
    static constexpr auto Fields =
        Members(Field{"target", &Description::target}, Field{"heightmap", &Description::heightmap},
                Field{"weightRX", &Description::weightRX}, Field{"weightRY", &Description::weightRY},
                Field{"speedR", &Description::speedR}, Field{"weightGX", &Description::weightGX},
                Field{"weightGY", &Description::weightGY}, Field{"speedG", &Description::speedG},
                Field{"weightBX", &Description::weightBX}, Field{"weightBY", &Description::weightBY},
                Field{"speedB", &Description::speedB}, Field{"weightAX", &Description::weightAX},
                Field{"weightAY", &Description::weightAY}, Field{"speedA", &Description::speedA});
  };

  static void Register(NodeRegistry& registry);

  BreathNode(const Description& description, ShaderPtr shader, TexturePtr heightmap, Random& random);

  void SetActive(bool value) override;
  void Update(float seconds) override;

 private:
  std::string imageID;
  ShaderPtr shader;
  TexturePtr heightmap;
  /// The maximum offsets that the channels of the height map cause. `weightsRG` contains the offset of the
  /// red channel (x, y) and of the green one (z, w), `weightsBA` those of blue and alpha.
  Vec4 weightsRG, weightsBA;
  /// The phase (in radians) and the speed (in radians per second) of each channel's sine wave.
  Vec4 phases, speeds;
  double time = 0;
  /// The image's materials with the shader of this node. Null until this node has replaced the image's
  /// shader.
  ImageNode::MaterialsPtr materials;
};

}  // namespace Plotvane::Scene2DNodes
