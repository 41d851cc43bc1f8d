#include "platform/text/GlyphAtlas.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

namespace {

/// Width and height of the texture with the glyphs, in texels. The initial size is enough for small windows,
/// which use small glyphs.
constexpr int InitialTextureSize = 1024, MaxTextureSize = 2048;
/// Empty pixels between glyphs. Without them, texture filtering would blend neighboring glyphs.
constexpr int Gap = 1;
/// Larger glyphs are rasterized at this size and then scaled up. They are still sharp enough.
constexpr float MaxRasterizedPixelSize = 512;
/// The glow around letters is rasterized at half its size and then scaled up. It's so soft that the
/// difference isn't visible.
constexpr float GlowScale = 2;

Image EmptyImage(int size) {
  Image image{.format = PixelFormat::Alpha8, .width = size, .height = size};
  image.pixels.resize(static_cast<std::size_t>(size) * size);
  return image;
}

}  // namespace

GlyphAtlas::GlyphAtlas(Graphics& graphics, std::shared_ptr<const Font> font) : font(std::move(font)) {
  texture =
      graphics.CreateTexture(EmptyImage(InitialTextureSize), {.name = "glyphs", .wrap = WrapMode::Clamp});
}

GlyphAtlas::Key GlyphAtlas::MakeKey(std::uint32_t glyphId, const GlyphStyle& style) {
  const auto sizeInSixteenths = static_cast<std::uint32_t>(std::lround(style.fontSizeInPixels * 16));
  const auto offsetInQuarters = static_cast<std::uint32_t>(std::lround(style.subpixelOffset * 4)) & 3;
  const std::uint32_t flags = (style.glow ? 4U : 0U) | (style.bold ? 2U : 0U) | (style.italic ? 1U : 0U);
  // Bits 0 to 2: flags, 3 and 4: subpixel offset, from 5: size.
  return {glyphId, sizeInSixteenths << 5 | offsetInQuarters << 3 | flags};
}

const GlyphAtlas::Entry* GlyphAtlas::Find(std::uint32_t glyphId, const GlyphStyle& style) {
  const Key key = MakeKey(glyphId, style);
  if (const auto found = entries.find(key); found != entries.end()) return &found->second;
  const std::optional<Entry> entry = Rasterize(glyphId, style);
  if (!entry) return nullptr;
  return &entries.emplace(key, *entry).first->second;
}

// Draws a glyph to a free part of the texture. Returns nothing if the texture is full.
std::optional<GlyphAtlas::Entry> GlyphAtlas::Rasterize(std::uint32_t glyphId, const GlyphStyle& style) {
  // The glow and very large glyphs are rasterized smaller and scaled up when they are drawn.
  const float scale = std::max(style.glow ? GlowScale : 1, style.fontSizeInPixels / MaxRasterizedPixelSize);
  GlyphStyle rasterizedStyle = style;
  rasterizedStyle.fontSizeInPixels /= scale;
  rasterizedStyle.subpixelOffset /= scale;
  GlyphBitmap bitmap = font->Rasterize(glyphId, rasterizedStyle);
  const bool isEmpty = bitmap.width <= 0 || bitmap.height <= 0;
  if (isEmpty) return Entry();

  const std::optional<Position> position = Allocate(bitmap.width, bitmap.height);
  if (!position) return std::nullopt;
  texture->UpdateRegion(position->x, position->y,
                        {.format = PixelFormat::Alpha8,
                         .width = bitmap.width,
                         .height = bitmap.height,
                         .pixels = std::move(bitmap.coverage)});
  // The texture is square, so both axes have the same scale.
  const auto textureSize = static_cast<float>(texture->Width());
  const auto toUv = [&](int pixels) { return static_cast<float>(pixels) / textureSize; };
  return Entry{.uv = {toUv(position->x), toUv(position->y), toUv(bitmap.width), toUv(bitmap.height)},
               .left = scale * static_cast<float>(bitmap.left),
               .bottom = scale * static_cast<float>(bitmap.bottom),
               .width = scale * static_cast<float>(bitmap.width),
               .height = scale * static_cast<float>(bitmap.height)};
}

// Reserves space for a glyph with shelf packing: glyphs are placed side by side on a shelf. When a shelf is
// full, a new one begins above it. Returns nothing if the texture is full.
std::optional<GlyphAtlas::Position> GlyphAtlas::Allocate(int width, int height) {
  const int textureSize = texture->Width();
  const int widthWithGap = width + Gap, heightWithGap = height + Gap;
  const bool isShelfFull = shelfX + widthWithGap > textureSize;
  if (isShelfFull) {
    shelfY += shelfHeight;
    shelfX = shelfHeight = 0;
  }
  const bool fits = shelfX + widthWithGap <= textureSize && shelfY + heightWithGap <= textureSize;
  if (!fits) return std::nullopt;
  const Position position{shelfX, shelfY};
  shelfX += widthWithGap;
  shelfHeight = std::max(shelfHeight, heightWithGap);
  return position;
}

void GlyphAtlas::Clear() {
  texture->ReplaceImage(EmptyImage(std::min(MaxTextureSize, 2 * texture->Width())));
  entries.clear();
  shelfX = shelfY = shelfHeight = 0;
}

}  // namespace Plotvane
