#include "platform/text/GlyphAtlas.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

namespace {

/// Width and height of the texture in texels. The initial size is enough for small windows.
constexpr int InitialTextureSize = 1024, MaxTextureSize = 2048;
/// Empty pixels between glyphs. Without them, texture filtering would blend neighboring glyphs.
constexpr int Gap = 1;
/// Larger glyphs are rasterized at this size and then scaled up. They are still sharp enough.
constexpr float MaxRasterizedPixelSize = 512;
/// Halos are rasterized at half their size and then scaled up. They are so soft that the difference isn't
/// visible.
constexpr float HaloScale = 2;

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

GlyphAtlas::Key GlyphAtlas::MakeKey(std::uint32_t glyph, const GlyphStyle& style) {
  const auto sizeInSixteenths = static_cast<std::uint32_t>(std::lround(style.pixelSize * 16));
  const auto shiftInQuarters = static_cast<std::uint32_t>(std::lround(style.shiftX * 4)) & 3;
  return {glyph, sizeInSixteenths << 5 | shiftInQuarters << 3 | (style.halo ? 4U : 0U) |
                     (style.bold ? 2U : 0U) | (style.italic ? 1U : 0U)};
}

// Returns the atlas entry of a glyph, and rasterizes the glyph if it's new. Halos and very large glyphs are
// rasterized smaller and scaled up. Returns null if the atlas is full.
const GlyphAtlas::Entry* GlyphAtlas::Find(std::uint32_t glyph, const GlyphStyle& style) {
  const Key key = MakeKey(glyph, style);
  if (const auto found = entries.find(key); found != entries.end()) return &found->second;

  const float scale = std::max(style.halo ? HaloScale : 1, style.pixelSize / MaxRasterizedPixelSize);
  GlyphStyle rasterizedStyle = style;
  rasterizedStyle.pixelSize /= scale;
  rasterizedStyle.shiftX /= scale;
  GlyphBitmap bitmap = font->Draw(glyph, rasterizedStyle);
  if (bitmap.width <= 0 || bitmap.height <= 0) return &entries.emplace(key, Entry()).first->second;

  const std::optional<Position> position = Allocate(bitmap.width, bitmap.height);
  if (!position) return nullptr;
  texture->UpdateUnusedPart(position->x, position->y,
                            {.format = PixelFormat::Alpha8,
                             .width = bitmap.width,
                             .height = bitmap.height,
                             .pixels = std::move(bitmap.coverage)});
  const auto toUv = [&](int pixels) {
    return static_cast<float>(pixels) / static_cast<float>(texture->Width());
  };
  const Entry entry{.uv = {toUv(position->x), toUv(position->y), toUv(bitmap.width), toUv(bitmap.height)},
                    .left = scale * static_cast<float>(bitmap.left),
                    .bottom = scale * static_cast<float>(bitmap.bottom),
                    .width = scale * static_cast<float>(bitmap.width),
                    .height = scale * static_cast<float>(bitmap.height)};
  return &entries.emplace(key, entry).first->second;
}

/// Reserves space for a glyph of this size. Returns its position, or nothing if the texture is full.
std::optional<GlyphAtlas::Position> GlyphAtlas::Allocate(int width, int height) {
  const int textureSize = texture->Width();
  if (shelfX + width + Gap > textureSize) {
    shelfY += shelfHeight;
    shelfX = shelfHeight = 0;
  }
  if (shelfX + width + Gap > textureSize || shelfY + height + Gap > textureSize) return std::nullopt;
  const Position position{shelfX, shelfY};
  shelfX += width + Gap;
  shelfHeight = std::max(shelfHeight, height + Gap);
  return position;
}

void GlyphAtlas::Clear() {
  texture->Update(EmptyImage(std::min(MaxTextureSize, 2 * texture->Width())));
  entries.clear();
  shelfX = shelfY = shelfHeight = 0;
}

}  // namespace Plotvane
