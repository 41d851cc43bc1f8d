#include "nodes/ImageScrollNode.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Scene2DNodes {
namespace {

/// A scale of 0 would stretch one texel over the whole picture; its sign tells
/// the direction.
float AwayFromZero(float scale) {
  return std::copysign(std::max(std::abs(scale), 0.001F), scale);
}

constexpr float MostCopies = 4;

float FractionOf(double turns) {
  return static_cast<float>(turns - std::floor(turns));
}

}  // namespace

void ImageScrollNode::Register(NodeRegistry& registry) {
  registry.Add<Description>(
      "Plotvane.Player.Scene2DNodes.ImageScrollNode+Description",
      {
          .createNode = [](auto& description, auto& context) -> std::unique_ptr<Node> {
            const TexturePtr texture = FindTexture({description.path}, context);
            if (!texture) return nullptr;
            return context.PutOnLayer(
                description.layer,
                std::make_unique<ImageScrollNode>(context.services.graphics, description, texture));
          },
          .requestResources = [](auto& description, auto& requests,
                                 auto& services) { RequestTexture({description.path}, requests, services); },
      });
}

ImageScrollNode::ImageScrollNode(Graphics& graphics, const Description& description, TexturePtr texture)
    : ImageNode(graphics, description, std::move(texture)), speed{description.speedx, description.speedy} {
  const float x = description.perspx, y = description.perspy;
  scale = {AwayFromZero(description.scalex), AwayFromZero(description.scaley)};
  // Few copies that don't lean are cheaper to draw one by one.
  leans = x != 0 || y != 0 || std::abs(scale.x) > MostCopies || std::abs(scale.y) > MostCopies;
  if (!leans) {
    ImageNode::ApplyLayerColor({}, {});
    window = {0, 0, scale.x, scale.y};
    return;
  }
  ReplaceShader(graphics.FindShader("Scrolling"));
  for (Material& material : *Materials()) {
    material.Set("_Perspective", Vec4{1 + std::min(y, 0.0F), 1 + std::min(x, 0.0F), 1 - std::max(y, 0.0F),
                                      1 - std::max(x, 0.0F)});
    material.Set("_Scale", Vec4{scale.x, scale.y, 0, 0});
  }
}

void ImageScrollNode::Update(float seconds) {
  elapsed += seconds;
  const Vec2 offset{FractionOf(elapsed * speed.x), FractionOf(elapsed * speed.y)};
  if (!leans) {
    window = {offset.x, offset.y, scale.x, scale.y};
    return;
  }
  constexpr PropertyId name = "_Offset";
  for (Material& material : *Materials()) material.Set(name, Vec4{offset.x, offset.y, 0, 0});
}

}  // namespace Plotvane::Scene2DNodes
