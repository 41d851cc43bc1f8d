#include "nodes/ImageScrollNode.h"

#include <algorithm>
#include <cmath>

namespace Plotvane::Scene2DNodes {
namespace {

/// Up to this number of repetitions per axis, drawing each of them separately is cheaper than the "Scrolling"
/// shader.
constexpr float MaxRepetitionsWithoutShader = 4;

/// Clamps the absolute value of the scale to at least 0.001: a scale of 0 would stretch a single texel over
/// the whole image.
float ClampScale(float scale) {
  constexpr float MinScale = 0.001F;
  return std::copysign(std::max(std::abs(scale), MinScale), scale);
}

float FractionalPart(double value) {
  return static_cast<float>(value - std::floor(value));
}

/// Returns how long the image's lower, left, upper and right edges look in perspective, relative to their
/// full length. Edges that are farther away look shorter.
Vec4 EdgeLengthsInPerspective(float perspectiveX, float perspectiveY) {
  return {1 + std::min(perspectiveY, 0.0F), 1 + std::min(perspectiveX, 0.0F),
          1 - std::max(perspectiveY, 0.0F), 1 - std::max(perspectiveX, 0.0F)};
}

/// Whether the image needs the "Scrolling" shader, because it is drawn in perspective or repeats the texture
/// too often.
bool NeedsScrollingShader(const ImageScrollNode::Description& description) {
  const bool isInPerspective = description.perspx != 0 || description.perspy != 0;
  return isInPerspective || std::abs(description.scalex) > MaxRepetitionsWithoutShader ||
         std::abs(description.scaley) > MaxRepetitionsWithoutShader;
}

}  // namespace

void ImageScrollNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.ImageScrollNode+Description",
                            {.createNode = CreateNode, .requestResources = RequestResources});
}

std::unique_ptr<Node> ImageScrollNode::CreateNode(const Description& description,
                                                  const NodeContext& context) {
  const TexturePtr texture = FindTexture({description.path}, context);
  if (!texture) return nullptr;
  return context.AssignLayerOrDiscardIfMissing(
      description.layer, std::make_unique<ImageScrollNode>(context.services.graphics, description, texture));
}

void ImageScrollNode::RequestResources(const Description& description, IResourceRequests& requests,
                                       const SceneServices& services) {
  RequestTexture({description.path}, requests, services);
}

// Prepares an image with a scrolling texture, such as a sky or a road. Uses a special shader if the image is
// drawn in perspective, or if the texture repeats many times: drawing each repetition separately would be
// slow.
ImageScrollNode::ImageScrollNode(Graphics& graphics, const Description& description, TexturePtr texture)
    : ImageNode(graphics, description, std::move(texture)),
      speed{description.speedx, description.speedy},
      scale{ClampScale(description.scalex), ClampScale(description.scaley)},
      usesScrollingShader(NeedsScrollingShader(description)) {
  // `ImageNode` only stores the color of the description. Apply it to the materials.
  SetTint(Tint());
  if (!usesScrollingShader) {
    // `Update` scrolls the texture by moving this area.
    textureArea = {0, 0, scale.x, scale.y};
    return;
  }
  ReplaceShader(graphics.FindShader("Scrolling"));
  for (Material& material : *GetMaterials()) {
    material.Set("_Perspective", EdgeLengthsInPerspective(description.perspx, description.perspy));
    material.Set("_Scale", Vec4{scale.x, scale.y, 0, 0});
  }
}

// Scrolls the texture of the image, such as a sky or a road.
void ImageScrollNode::Update(float seconds) {
  elapsed += seconds;
  const Vec2 offset{FractionalPart(elapsed * speed.x), FractionalPart(elapsed * speed.y)};
  if (!usesScrollingShader) {
    textureArea = {offset.x, offset.y, scale.x, scale.y};
    return;
  }
  constexpr PropertyId offsetProperty = "_Offset";
  for (Material& material : *GetMaterials()) material.Set(offsetProperty, Vec4{offset.x, offset.y, 0, 0});
}

}  // namespace Plotvane::Scene2DNodes
