#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/graphics/Graphics.h"
#include "platform/text/Font.h"

namespace Plotvane {

/// Keeps drawn glyphs in one texture, each in the size in which it is shown.
class GlyphAtlas {
 public:
  /// Where a glyph lies in the texture, and its corner from the pen, in pixels.
  struct Entry {
    Rect uv;
    float left = 0, bottom = 0, width = 0, height = 0;
  };

  GlyphAtlas(Graphics& graphics, std::shared_ptr<const Font> font);

  /// Null when the texture is full or too small: draw what is waiting, call `Clear`, and ask again.
  const Entry* Find(std::uint32_t glyph, const GlyphStyle& look);
  void Clear();
  /// "_AtlasTex" of the shader "UI".
  const TexturePtr& GetTexture() const { return texture; }

 private:
  struct Key {
    std::uint32_t glyph;
    std::uint32_t look;
    bool operator==(const Key&) const = default;
  };
  struct Hash {
    std::size_t operator()(const Key& key) const {
      return (key.glyph * 0x9E3779B97F4A7C15ULL) ^ (key.look * 0xC2B2AE3D27D4EB4FULL);
    }
  };

  std::shared_ptr<const Font> font;
  TexturePtr texture;
  std::unordered_map<Key, Entry, Hash> entries;
  int shelfX = 0, shelfY = 0, shelfHeight = 0;
};

}  // namespace Plotvane
