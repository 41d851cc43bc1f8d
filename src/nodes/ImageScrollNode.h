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
    /// Perspective, from -1 to 1. Positive values move the right edge (`perspx`) or the upper edge (`perspy`)
    /// farther away, negative values the opposite edge.
    float perspx = 0, perspy = 0;
    /// How often the texture is repeated within the image. Negative values mirror it.
    float scalex = 1, scaley = 1;

    using Base = ImageNode::Description;
    static constexpr auto Fields =
        Members(Field{"speedx", &Description::speedx}, Field{"speedy", &Description::speedy},
                Field{"perspx", &Description::perspx}, Field{"perspy", &Description::perspy},
                Field{"scalex", &Description::scalex}, Field{"scaley", &Description::scaley});
  };

  static void Register(NodeRegistry& registry);

  ImageScrollNode(Graphics& graphics, const Description& description, TexturePtr texture);

  void ApplyLayerColor(const SceneLayer&, const Tint&) override {}
  void Update(float seconds) override;

 private:
  static std::unique_ptr<Node> CreateNode(const Description&, const NodeContext&);
  static void RequestResources(const Description&, IResourceRequests&, const SceneServices&);

  Vec2 speed;
  /// Number of repetitions of the texture along each axis.
  Vec2 scale;
  /// Whether the "Scrolling" shader scrolls the texture. Otherwise, the node scrolls it by moving
  /// `textureArea`.
  const bool usesScrollingShader;
  double elapsed = 0;
};

}  // namespace Plotvane::Scene2DNodes
