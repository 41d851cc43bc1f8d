#include "nodes/TextNode.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "platform/text/TextLayout.h"
#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Pixels for each point of the font's size, enough for a text as sharp as the
/// screen on usual devices.
constexpr float PixelsPerPoint = 4;
/// A text of one point is this part of the view's world units high.
constexpr float WorldPerPoint = 0.025F;

Image DrawText(const TextLayout& layout, const Font& font, float size) {
  Image image{.format = PixelFormat::Alpha8,
              .width = static_cast<int>(std::ceil(layout.width)),
              .height = static_cast<int>(std::ceil(layout.height)),
              .generateMipmaps = true};
  image.pixels.resize(static_cast<std::size_t>(image.width) * image.height);
  for (const TextLayout::Glyph& glyph : layout.glyphs) {
    const GlyphBitmap bitmap = font.Draw(glyph.glyph, {.pixelSize = size});
    const int left = static_cast<int>(std::lround(glyph.x)) + bitmap.left;
    const int bottom = image.height + static_cast<int>(std::lround(glyph.y)) + bitmap.bottom;
    for (int row = std::max(0, -bottom); row < std::min(bitmap.height, image.height - bottom); ++row) {
      for (int column = std::max(0, -left); column < std::min(bitmap.width, image.width - left); ++column) {
        auto& pixel = image.pixels[static_cast<std::size_t>(bottom + row) * image.width + left + column];
        pixel = std::max(pixel, bitmap.coverage[static_cast<std::size_t>(row) * bitmap.width + column]);
      }
    }
  }
  return image;
}

}  // namespace

void TextNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.TextNode+Description",
                            {.createNode = [](auto& description, auto& context) -> std::unique_ptr<Node> {
                              if (description.fontSize < 1) return nullptr;
                              return context.PutOnLayer(
                                  description.layer,
                                  std::make_unique<TextNode>(context.services, description));
                            }});
}

TextNode::TextNode(const SceneServices& services, const Description& described)
    : graphics(services.graphics),
      memory(services.media.imageMemory),
      font(services.font),
      description(described),
      material(graphics.FindShader("Picture")) {
  material.Set("_Color", Color{description.r, description.g, description.b, description.a});
  SetText(description.text);
}

void TextNode::SetText(std::string newText) {
  if (newText == text) return;
  text = std::move(newText);
  picture.reset();
  if (!font) return;
  const float size = PixelsPerPoint * static_cast<float>(description.fontSize);
  const TextLayout layout = LayOutText(*font, PlainMarkup(text), {.size = size});
  if (layout.width <= 0 || layout.height <= 0) return;
  const auto refuse = [&](const char* reason) {
    Log::Error("Text \"" + text + "\" is not shown: " + reason);
  };
  if (std::max(layout.width, layout.height) > static_cast<float>(graphics.MaximumTextureSize()))
    return refuse("it is too large");
  auto share = memory.Reserve(static_cast<std::size_t>(std::ceil(layout.width) * std::ceil(layout.height)));
  if (!share) return refuse("all pictures together take too much memory");
  picture = graphics.CreateTexture(DrawText(layout, *font, size),
                                   {.name = description.id, .wrap = WrapMode::Clamp});
  if (picture) picture->memoryShare = std::move(share);
}

void TextNode::SetVariables(const ObjectVariables& variables) {
  if (description.variable.empty()) return;
  const auto value = variables.find(description.variable);
  SetText(value == variables.end() ? std::string() : value->second);
}

void TextNode::ApplyLayerColor(const SceneLayer&, const Tint& tint) {
  material.Set("_Color", tint.color * ApplySaturation({description.r, description.g, description.b, 1},
                                                      tint.saturation));
}

Rect TextNode::Place() const {
  const float unitsPerPixel = WorldPerPoint / PixelsPerPoint / layer->designToWorldScale;
  const float width = static_cast<float>(picture->Width()) * unitsPerPixel;
  const float height = static_cast<float>(picture->Height()) * unitsPerPixel;
  const float left = description.alignment == TextAlignment::Left     ? 0
                     : description.alignment == TextAlignment::Center ? -width / 2
                                                                      : -width;
  return {left, -height / 2, width, height};
}

std::optional<Rect> TextNode::GetBounds() const {
  if (!picture) return {};
  return parent->ToWorld(*layer).Bounds(Place());
}

bool TextNode::HitTest(Vec2 point) {
  const auto bounds = GetBounds();
  return bounds && bounds->Contains(point);
}

void TextNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  if (picture) painter.DrawQuad(material, picture, toWorld, Place());
}

}  // namespace Plotvane::Scene2DNodes
