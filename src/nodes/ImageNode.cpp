#include "nodes/ImageNode.h"

#include <cmath>
#include <utility>

#include "scene/TransformNode.h"

namespace Plotvane::Scene2DNodes {
namespace {

struct Pass {
  /// Makes the shader put out what the blend state needs for the mode.
  const char* keyword;
  BlendState blend;
};

struct BlendPasses {
  std::vector<Pass> passes;
  /// Whether colours beyond black and white may remain, which would spoil the
  /// blending of later pictures.
  bool exceedsRange = false;
};

BlendPasses PassesOf(ImageNode::BlendMode mode) {
  using enum ImageNode::BlendMode;
  using enum BlendFactor;
  using enum BlendOperation;
  constexpr bool isSecond = false;  // and so writes no alpha
  switch (mode) {
    case Darken:
      return {{{"BLEND_DARKEN", {One, One, Minimum}}}};
    case Multiply:
      return {{{"BLEND_MULTIPLY", {DestinationColor, OneMinusSourceAlpha, Add}}}};
    case ColorBurn:
      return {{{"BLEND_COLOR_BURN", {One, OneMinusSourceColor, Add}}}, true};
    case LinearBurn:
      return {{{"BLEND_LINEAR_BURN", {One, One, Add}}}, true};
    case Lighten:
      return {{{"BLEND_LIGHTEN", {One, One, Maximum}}}};
    case Screen:
      return {{{"BLEND_MULTIPLY", {One, OneMinusSourceColor, Add}}}};
    case ColorDodge:
      return {{{"BLEND_COLOR_DODGE", {DestinationColor, Zero, Add}}}, true};
    case LinearDodge:
      return {{{"", {SourceAlpha, One, Add}}}, true};
    case Overlay:
      return {{{"BLEND_OVERLAY", {DestinationColor, DestinationColor, Add}},
               {"BLEND_OVERLAY2", {DestinationColor, Zero, Add, isSecond}}}};
    case SoftLight:
      return {{{"BLEND_SOFT_LIGHT", {DestinationColor, DestinationColor, Add}},
               {"BLEND_SOFT_LIGHT2", {DestinationColor, Zero, Add, isSecond}}}};
    case HardLight:
      return {{{"BLEND_HARD_LIGHT", {One, One, Add}},
               {"BLEND_HARD_LIGHT2", {DestinationColor, Zero, Add, isSecond}}}};
    case VividLight:
      return {{{"BLEND_VIVID_LIGHT", {DestinationColor, Zero, Add}},
               {"BLEND_VIVID_LIGHT2", {One, OneMinusSourceColor, Add, isSecond}}},
              true};
    case LinearLight:
      return {{{"BLEND_LINEAR_LIGHT", {One, One, Add}},
               {"BLEND_LINEAR_LIGHT2", {One, One, ReverseSubtract, isSecond}}},
              true};
    case Normal:
      break;
  }
  return {{{"", {SourceAlpha, OneMinusSourceAlpha, Add}}}};
}

constexpr PropertyId ColorValue = "_Color", SaturationValue = "_Saturation", Saturation = "SATURATION";

}  // namespace

ImageNode::ImageNode(Graphics& graphics, const Description& description, TexturePtr picture)
    : graphics(graphics),
      place{description.x, description.y, description.w, description.h},
      color{description.r, description.g, description.b, description.a},
      isNormal(description.blendMode == BlendMode::Normal),
      texture(std::move(picture)) {
  const ShaderPtr shader = graphics.FindShader("Picture");
  const BlendPasses blending = PassesOf(description.blendMode);
  for (const Pass& pass : blending.passes) {
    Material& material = materials.emplace_back(shader, pass.blend);
    if (*pass.keyword) material.SetKeyword(pass.keyword);
  }
  needsWideColors = blending.exceedsRange || blending.passes.size() > 1;
  if (!blending.exceedsRange) return;
  for (const auto& [limit, operation] :
       {std::pair{0.0F, BlendOperation::Maximum}, {1.0F, BlendOperation::Minimum}}) {
    Material& material =
        limits.emplace_back(shader, BlendState{BlendFactor::One, BlendFactor::One, operation, false});
    material.Set(ColorValue, Color{limit, limit, limit, 1});
  }
}

void ImageNode::ReplaceShader(const ShaderPtr& shader) {
  for (Material& material : materials) material.shader = shader;
}

void ImageNode::ApplyLayerColor(const SceneLayer&, const Tint& tint) {
  const Color own = ApplySaturation({color.r, color.g, color.b, 1}, tint.saturation);
  for (Material& material : materials) {
    const auto* before = std::get_if<Vec4>(material.Find(ColorValue));
    const float alpha = before ? before->w : 1;
    material.Set(ColorValue, Color{tint.color.r * own.r, tint.color.g * own.g, tint.color.b * own.b, alpha});
    material.Set(SaturationValue, tint.saturation);
    material.SetKeyword(Saturation, std::abs(tint.saturation - 1) > 0.001F);
  }
}

std::optional<Rect> ImageNode::GetBounds() const {
  return parent->ToWorld(*layer).Bounds(place);
}

bool ImageNode::HitTest(Vec2 point) const {
  const auto toPicture =
      (parent->ToWorld(*layer) * Affine{place.width, 0, 0, place.height, place.x, place.y}).Inverse();
  if (!toPicture) return false;
  const Vec2 uv = toPicture->Apply(point);
  if (!Rect{0, 0, 1, 1}.Contains(uv)) return false;
  return texture->IsBuiltIn() || graphics.ReadTexel(texture, uv).a > 0;
}

void ImageNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  for (const Material& material : materials) {
    const auto* tint = std::get_if<Vec4>(material.Find(ColorValue));
    const bool isSolid = isNormal && color.a >= 1 && (!tint || tint->w >= 1);
    painter.DrawPicture(material, texture, toWorld, place, window, color, isSolid);
  }
  for (const Material& material : limits) painter.DrawQuad(material, nullptr, toWorld, place);
}

}  // namespace Plotvane::Scene2DNodes
