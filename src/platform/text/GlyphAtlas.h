#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "platform/graphics/Graphics.h"
#include "platform/text/Font.h"

namespace Plotvane {

/// A texture that caches rasterized glyphs, separately for each size and style.
class GlyphAtlas {
 public:
  /// A glyph in the texture.
  struct Entry {
    Rect uv;
    /// Area to draw, in pixels relative to the pen position. Empty for glyphs such as spaces.
    float left = 0, bottom = 0, width = 0, height = 0;
  };

  GlyphAtlas(Graphics& graphics, std::shared_ptr<const Font> font);

  /// Returns the glyph, and rasterizes it first if it isn't cached. Returns null if the texture is full: then
  /// draw the glyphs found so far, call `Clear` and try again.
  const Entry* Find(std::uint32_t glyphId, const GlyphStyle& style);
  /// Removes all glyphs, and enlarges the texture unless it has its maximum size.
  void Clear();
  /// The shader "UI" reads this texture as "_AtlasTex".
  const TexturePtr& GetTexture() const { return texture; }

 private:
  struct Key {
    std::uint32_t glyphId;
    /// The `GlyphStyle`, packed into 32 bits. The font size and the subpixel offset are rounded.
    std::uint32_t style;
    bool operator==(const Key&) const = default;
  };
  struct Hash {
    std::size_t operator()(const Key& key) const {
      return (key.glyphId * 0x9E3779B97F4A7C15ULL) ^ (key.style * 0xC2B2AE3D27D4EB4FULL);
    }
  };
  struct Position {
    int x = 0, y = 0;
  };

  static Key MakeKey(std::uint32_t glyphId, const GlyphStyle& style);
  std::optional<Entry> Rasterize(std::uint32_t glyphId, const GlyphStyle& style);
  std::optional<Position> Allocate(int width, int height);

  std::shared_ptr<const Font> font;
  TexturePtr texture;
  std::unordered_map<Key, Entry, Hash> entries;

  // Shelf packing: glyphs are placed side by side in rows, the shelves. A shelf is as tall as its tallest
  // glyph. `shelfX` and `shelfY` are the next free position in the current shelf, `shelfHeight` is its height
  // so far.
  int shelfX = 0, shelfY = 0, shelfHeight = 0;
};

}  // namespace Plotvane
