#include "media/PictureSizes.h"

#include <algorithm>
#include <cmath>

#include "media/TextureLoader.h"

namespace Plotvane {
namespace {

bool HasEnough(const Texture& texture, Vec2 shown) {
  const int needed = SixteenthsFor(texture.Width(), texture.Height(), shown);
  return texture.PixelWidth() >= PartOfSide(texture.Width(), needed);
}

}  // namespace

int SixteenthsFor(int width, int height, Vec2 shown) {
  // Below a quarter there is little left to save, and what is tiny now often grows.
  constexpr float least = 4, all = 16, rounding = 0.01F;
  const float part = std::max(shown.x / static_cast<float>(width), shown.y / static_cast<float>(height));
  return part < 1 ? static_cast<int>(std::clamp(std::ceil(all * part - rounding), least, all)) : 16;
}

void PictureSizes::Expect(const std::string& path, Vec2 pixels) {
  Picture& picture = pictures[path];
  if (picture.IsGone()) picture = {};
  picture.pixels = {std::max(picture.pixels.x, pixels.x), std::max(picture.pixels.y, pixels.y)};
  const TexturePtr texture = picture.texture ? picture.texture->lock() : nullptr;
  if (!texture || picture.comesAnew || HasEnough(*texture, picture.pixels)) return;
  picture.comesAnew = true;
  const auto exchange = [this, path, old = std::weak_ptr(texture)](const TexturePtr& better) {
    const TexturePtr texture = old.lock();
    // One that can't be loaded now is not asked for in every frame.
    if (!texture || !better) return;
    texture->TakePixels(*better);
    pictures[path].comesAnew = false;
  };
  TextureLoader::Load(media, path, exchange, media.provider, {.shown = picture.pixels});
}

void PictureSizes::Show(const TexturePtr& texture, Vec2 pixels) {
  // Nobody sees a little less, and things that shake or swing overshoot all the time.
  constexpr float tolerance = 0.95F;
  if (HasEnough(*texture, pixels * tolerance)) return;
  // Two scenes may show it, each with a texture of its own.
  OnLoaded(texture->name, texture);
  Expect(texture->name, pixels);
}

std::optional<Vec2> PictureSizes::Expected(const std::string& path) const {
  const auto known = pictures.find(path);
  if (known == pictures.end() || known->second.IsGone()) return std::nullopt;
  return known->second.pixels;
}

void PictureSizes::OnLoaded(const std::string& path, const TexturePtr& texture) {
  std::erase_if(pictures, [](const auto& entry) { return entry.second.IsGone(); });
  const auto known = pictures.find(path);
  if (known != pictures.end()) known->second.texture = texture;
}

}  // namespace Plotvane
