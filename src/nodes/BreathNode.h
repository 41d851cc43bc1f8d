#pragma once

#include <string>

#include "base/Random.h"
#include "nodes/ImageNode.h"

namespace Plotvane::Scene2DNodes {

/// Lets a picture of the same object breathe. A height map tells how strongly each of its places follows four
/// pushes that swing to and fro.
class BreathNode : public Node {
 public:
  struct Description : NodeDescription {
    /// The id of the picture.
    std::string target;
    std::string heightmap;
    /// How far each channel of the height map is pushed, in widths and heights of the picture, and how fast
    /// it swings.
    float weightRX = 0, weightRY = 0, speedR = 1;
    float weightGX = 0, weightGY = 0, speedG = 1;
    float weightBX = 0, weightBY = 0, speedB = 1;
    float weightAX = 0, weightAY = 0, speedA = 1;

    using Base = NodeDescription;
    static constexpr auto Fields() {
      return Members(Field{"target", &Description::target}, Field{"heightmap", &Description::heightmap},
                     Field{"weightRX", &Description::weightRX}, Field{"weightRY", &Description::weightRY},
                     Field{"speedR", &Description::speedR}, Field{"weightGX", &Description::weightGX},
                     Field{"weightGY", &Description::weightGY}, Field{"speedG", &Description::speedG},
                     Field{"weightBX", &Description::weightBX}, Field{"weightBY", &Description::weightBY},
                     Field{"speedB", &Description::speedB}, Field{"weightAX", &Description::weightAX},
                     Field{"weightAY", &Description::weightAY}, Field{"speedA", &Description::speedA});
    }
  };

  static void Register(NodeRegistry& registry);

  BreathNode(const Description& description, ShaderPtr shader, TexturePtr heightmap, Random& random);

  /// Takes the picture over when it is there for the first time. It breathes for good from then on.
  void SetActive(bool value) override;
  void Update(float seconds) override;

 private:
  /// The id of the picture.
  std::string target;
  ShaderPtr shader;
  TexturePtr heightmap;
  Vec4 weightsRG, weightsBA;
  /// In radians, and radians per second.
  Vec4 phases, speeds;
  double time = 0;
  /// Those that the picture had when it was taken over: another node may have taken it since.
  ImageNode::MaterialsPtr materials;
};

}  // namespace Plotvane::Scene2DNodes
