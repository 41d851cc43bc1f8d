#include "nodes/TextNode.h"

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "platform/text/TextLayout.h"
#include "scene/NodeFactories.h"

namespace Plotvane::Scene2DNodes {
namespace {

/// Resolution of the text's image: high enough to look sharp on typical screens.
constexpr float PixelsPerPoint = 4;
constexpr float WorldUnitsPerPoint = 0.025F;

/// Draws a glyph into a single-channel image. `left` and `bottom`: position of the glyph's bitmap. Parts
/// outside of the image are clipped; where glyphs overlap, the more opaque pixel wins.
void DrawGlyph(Image& image, const GlyphBitmap& bitmap, int left, int bottom) {
  const int firstRow = std::max(0, -bottom), endRow = std::min(bitmap.height, image.height - bottom);
  const int firstColumn = std::max(0, -left), endColumn = std::min(bitmap.width, image.width - left);
  for (int row = firstRow; row < endRow; ++row) {
    for (int column = firstColumn; column < endColumn; ++column) {
      auto& pixel = image.pixels[static_cast<std::size_t>(bottom + row) * image.width + left + column];
      pixel = std::max(pixel, bitmap.coverage[static_cast<std::size_t>(row) * bitmap.width + column]);
    }
  }
}

/// Draws a text into an image with a single channel, which contains the opacity of each pixel.
Image DrawText(const TextLayout& layout, const Font& font, float pixelSize) {
  Image image{.format = PixelFormat::Alpha8,
              .width = static_cast<int>(std::ceil(layout.width)),
              .height = static_cast<int>(std::ceil(layout.height)),
              .generateMipmaps = true};
  image.pixels.resize(static_cast<std::size_t>(image.width) * image.height);
  for (const TextLayout::Glyph& glyph : layout.glyphs) {
    const GlyphBitmap bitmap = font.Rasterize(glyph.id, {.fontSizeInPixels = pixelSize});
    const int left = static_cast<int>(std::lround(glyph.x)) + bitmap.left;
    // In the layout, y = 0 is the upper edge; in the image, it is the lower edge.
    const int bottom = image.height + static_cast<int>(std::lround(glyph.y)) + bitmap.bottom;
    DrawGlyph(image, bitmap, left, bottom);
  }
  return image;
}

std::unique_ptr<Node> CreateNode(const TextNode::Description& description, const NodeContext& context) {
  if (description.fontSize < 1) return nullptr;
  return context.AssignLayerOrDiscardIfMissing(description.layer,
                                               std::make_unique<TextNode>(context.services, description));
}

}  // namespace

void TextNode::Register(NodeRegistry& registry) {
  registry.Add<Description>("Plotvane.Player.Scene2DNodes.TextNode+Description", {.createNode = CreateNode});
}

TextNode::TextNode(const SceneServices& services, const Description& nodeDescription)
    : graphics(services.graphics),
      imageMemory(services.media.imageMemory),
      font(services.font),
      description(nodeDescription),
      material(graphics.FindShader("Picture")) {
  material.Set("_Color", Color{description.r, description.g, description.b, description.a});
  SetText(description.text);
}

void TextNode::SetText(std::string newText) {
  if (newText == text) return;
  text = std::move(newText);
  texture.reset();  // releases its memory before the new texture reserves some
  texture = CreateTexture();
}

// Renders the text to a texture. Returns null if the text is empty, or exceeds the maximum texture size or
// the memory budget.
TexturePtr TextNode::CreateTexture() const {
  if (!font) return nullptr;
  const float pixelSize = PixelsPerPoint * static_cast<float>(description.fontSize);
  const TextLayout layout = LayOutText(*font, MakeUnstyledText(text), {.size = pixelSize});
  if (layout.width <= 0 || layout.height <= 0) return nullptr;

  const auto logProblem = [&](const char* reason) {
    Log::Error("Text \"" + text + "\" is not shown: " + reason);
  };
  const bool isTooLarge =
      std::max(layout.width, layout.height) > static_cast<float>(graphics.MaximumTextureSize());
  if (isTooLarge) {
    logProblem("it is too large");
    return nullptr;
  }
  // One byte per pixel.
  const auto textureBytes = static_cast<std::size_t>(std::ceil(layout.width) * std::ceil(layout.height));
  auto reservedMemory = imageMemory.TryReserve(textureBytes);
  if (!reservedMemory) {
    logProblem("all images together take too much memory");
    return nullptr;
  }
  TexturePtr created = graphics.CreateTexture(DrawText(layout, *font, pixelSize),
                                              {.name = description.id, .wrap = WrapMode::Clamp});
  if (created) created->reservedMemory = std::move(reservedMemory);
  return created;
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

Rect TextNode::LocalBounds() const {
  const float unitsPerPixel = WorldUnitsPerPoint / PixelsPerPoint / layer->designToWorldScale;
  const float width = static_cast<float>(texture->Width()) * unitsPerPixel;
  const float height = static_cast<float>(texture->Height()) * unitsPerPixel;
  return {LeftEdge(width), -height / 2, width, height};
}

float TextNode::LeftEdge(float textWidth) const {
  switch (description.alignment) {
    case TextAlignment::Left:
      return 0;
    case TextAlignment::Center:
      return -textWidth / 2;
    case TextAlignment::Right:
      break;
  }
  return -textWidth;
}

std::optional<Rect> TextNode::GetBounds() const {
  if (!texture) return {};
  return parent->LocalToWorld(*layer).TransformedBounds(LocalBounds());
}

bool TextNode::HitTest(Vec2 worldPosition) {
  const auto bounds = GetBounds();
  return bounds && bounds->Contains(worldPosition);
}

void TextNode::Draw(Painter& painter, const SceneLayer&, const Affine& toWorld) const {
  if (texture) painter.DrawQuad(material, texture, toWorld, LocalBounds());
}

}  // namespace Plotvane::Scene2DNodes
