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

float FractionOf(double turns) {
  return static_cast<float>(turns - std::floor(turns));
}

}  // namespace

ImageScrollNode::ImageScrollNode(Graphics& graphics, const Description& description, TexturePtr texture)
    : ImageNode(graphics, description, std::move(texture)), speed{description.speedx, description.speedy} {
  ReplaceShader(graphics.FindShader("Scrolling"));
  const float x = description.perspx, y = description.perspy;
  for (Material& material : Materials()) {
    material.Set("_Perspective", Vec4{1 + std::min(y, 0.0F), 1 + std::min(x, 0.0F), 1 - std::max(y, 0.0F),
                                      1 - std::max(x, 0.0F)});
    material.Set("_Scale", Vec4{AwayFromZero(description.scalex), AwayFromZero(description.scaley), 0, 0});
  }
}

void ImageScrollNode::Update(float seconds) {
  elapsed += seconds;
  constexpr PropertyId offset = "_Offset";
  for (Material& material : Materials()) {
    material.Set(offset, Vec4{FractionOf(elapsed * speed.x), FractionOf(elapsed * speed.y), 0, 0});
  }
}

}  // namespace Plotvane::Scene2DNodes
