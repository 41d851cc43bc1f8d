#pragma once

#include "nodes/ImageNode.h"

namespace Plotvane::Scene2DNodes {

/// An image with a continuously scrolling texture, such as a sky, a road or rain. The tint of its layer has
/// no effect on it.
class ImageScrollNode : public ImageNode {
 public:
  struct Description : ImageNode::Description {
    /// Scrolling speed, in widths and heights of the texture per second.
    float speedx = 0, speedy = 0;
    /// Perspective, from -1 to 1. The right edge is farther away if `perspx` is positive, the left edge if
    /// it's negative. In the same way, `perspy` applies to the upper and the lower edge.
    float perspx = 0, perspy = 0;
    /// How often the texture is repeated within the image. Negative values mirror it.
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
  static std::unique_ptr<Node> CreateNode(const Description&, const NodeContext&);
  static void RequestResources(const Description&, IResourceRequests&, const SceneServices&);

  Vec2 speed, scale;
  /// Whether the "Scrolling" shader draws the image. Otherwise the node moves `textureArea`.
  const bool usesScrollingShader;
  double elapsed = 0;
};

}  // namespace Plotvane::Scene2DNodes
