#pragma once

#include "nodes/ImageNode.h"

namespace Plotvane::Scene2DNodes {

/// A picture whose texture moves steadily across it, over and over: a sky, a
/// road, rain. It keeps its own colours whatever happens to its layer.
class ImageScrollNode : public ImageNode {
 public:
  struct Description : ImageNode::Description {
    /// Widths and heights of the texture per second.
    float speedx = 0, speedy = 0;
    /// From -1 to 1: how much the right or left, and the upper or lower edge, lie farther away.
    float perspx = 0, perspy = 0;
    /// How many textures fit into the picture.
    float scalex = 1, scaley = 1;

    using Base = ImageNode::Description;
    static constexpr auto Fields() {
      return Members(Field{"speedx", &Description::speedx}, Field{"speedy", &Description::speedy},
                     Field{"perspx", &Description::perspx}, Field{"perspy", &Description::perspy},
                     Field{"scalex", &Description::scalex}, Field{"scaley", &Description::scaley});
    }
  };

  static void Register(NodeRegistry& registry);

  ImageScrollNode(Graphics& graphics, const Description& description, TexturePtr texture);

  void ApplyLayerColor(const SceneLayer&, const Tint&) override {}
  void Update(float seconds) override;

 private:
  Vec2 speed, scale;
  /// Otherwise it is drawn as a plain picture that shows another part of its texture in every frame.
  bool leans = false;
  double elapsed = 0;
};

}  // namespace Plotvane::Scene2DNodes
