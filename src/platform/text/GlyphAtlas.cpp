#include "platform/text/GlyphAtlas.h"

#include <algorithm>
#include <cmath>

namespace Plotvane {

namespace {

/// Small windows never fill more than the first.
constexpr int FirstSide = 1024, LargestSide = 2048;
constexpr int Gap = 1;  // so that filtering never mixes neighbours
/// Larger letters are stretched: they are sharp enough.
constexpr float LargestLetter = 512;

Image EmptyImage(int side) {
  Image image{.format = PixelFormat::Alpha8, .width = side, .height = side};
  image.pixels.resize(static_cast<std::size_t>(side) * side);
  return image;
}

}  // namespace

GlyphAtlas::GlyphAtlas(Graphics& graphics, std::shared_ptr<const Font> font) : font(std::move(font)) {
  texture = graphics.CreateTexture(EmptyImage(FirstSide), {.name = "glyphs", .wrap = WrapMode::Clamp});
}

const GlyphAtlas::Entry* GlyphAtlas::Find(std::uint32_t glyph, const GlyphStyle& look) {
  const auto size = static_cast<std::uint32_t>(std::lround(look.pixelSize * 16));
  const auto shift = static_cast<std::uint32_t>(std::lround(look.shiftX * 4)) & 3;
  const Key key{glyph, size << 4 | shift << 2 | (look.bold ? 2U : 0U) | (look.italic ? 1U : 0U)};
  if (const auto found = entries.find(key); found != entries.end()) return &found->second;

  const float stretch = std::max(1.0f, look.pixelSize / LargestLetter);
  GlyphStyle drawn = look;
  drawn.pixelSize /= stretch;
  drawn.shiftX /= stretch;
  GlyphBitmap bitmap = font->Draw(glyph, drawn);
  const int side = texture->Width();
  Entry entry;
  if (bitmap.width > 0 && bitmap.height > 0) {
    if (shelfX + bitmap.width + Gap > side) {
      shelfY += shelfHeight;
      shelfX = shelfHeight = 0;
    }
    if (std::max(shelfX + bitmap.width, shelfY + bitmap.height) + Gap > side) return nullptr;
    texture->UpdateUnusedPart(shelfX, shelfY,
                              {.format = PixelFormat::Alpha8,
                               .width = bitmap.width,
                               .height = bitmap.height,
                               .pixels = std::move(bitmap.coverage)});
    const auto part = [&](int pixels) { return static_cast<float>(pixels) / static_cast<float>(side); };
    entry = {{part(shelfX), part(shelfY), part(bitmap.width), part(bitmap.height)},
             stretch * static_cast<float>(bitmap.left),
             stretch * static_cast<float>(bitmap.bottom),
             stretch * static_cast<float>(bitmap.width),
             stretch * static_cast<float>(bitmap.height)};
    shelfX += bitmap.width + Gap;
    shelfHeight = std::max(shelfHeight, bitmap.height + Gap);
  }
  return &entries.emplace(key, entry).first->second;
}

void GlyphAtlas::Clear() {
  texture->Update(EmptyImage(std::min(LargestSide, 2 * texture->Width())));
  entries.clear();
  shelfX = shelfY = shelfHeight = 0;
}

}  // namespace Plotvane
