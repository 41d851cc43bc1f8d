#include "media/ImageVisibility.h"

#include <algorithm>
#include <cstdint>

namespace Plotvane {
namespace {

constexpr int Block = 16;

/// From and length, along one side.
struct Span {
  int from, length;
};

Span WholeBlocks(float from, float length, int side) {
  const auto size = static_cast<float>(side);
  const int first = static_cast<int>(std::clamp(from * size, 0.0F, size - 1)) / Block * Block;
  const int last = static_cast<int>(std::ceil(std::clamp((from + length) * size, 0.0F, size)));
  const int end = std::max(first + Block, (last + Block - 1) / Block * Block);
  return {first, std::min(end, side) - first};
}

}  // namespace

ImageVisibility ImageVisibility::Unite(const ImageVisibility& other) const {
  const auto isSeen = [](const Rect& part) { return part.width > 0 && part.height > 0; };
  return {{std::max(sizeOnScreen.x, other.sizeOnScreen.x), std::max(sizeOnScreen.y, other.sizeOnScreen.y)},
          !isSeen(area)         ? other.area
          : !isSeen(other.area) ? area
                                : area.Unite(other.area)};
}

Rect PixelPart::In(int pictureWidth, int pictureHeight) const {
  const auto across = static_cast<float>(pictureWidth), down = static_cast<float>(pictureHeight);
  return {static_cast<float>(left) / across, static_cast<float>(pictureHeight - top - height) / down,
          static_cast<float>(width) / across, static_cast<float>(height) / down};
}

int ScaleInSixteenths(int width, int height, Vec2 pixels) {
  // Below a quarter there is little left to save, and what is tiny now often grows.
  constexpr float least = 4, all = 16, rounding = 0.01F;
  const float part = std::max(pixels.x / static_cast<float>(width), pixels.y / static_cast<float>(height));
  return part < 1 ? static_cast<int>(std::clamp(std::ceil(all * part - rounding), least, all)) : 16;
}

PixelPart PixelsOf(const Rect& part, int width, int height) {
  // Of what stands nowhere or everywhere, as an absurd story may want it, anything may be seen.
  if (!std::isfinite(part.x + part.width + part.y + part.height)) return {0, 0, width, height};
  const Span across = WholeBlocks(part.x, part.width, width);
  const Span down = WholeBlocks(1 - part.Top(), part.height, height);
  // A megabyte.
  constexpr std::int64_t little = 1 << 18;
  const std::int64_t all = std::int64_t{width} * height;
  if (all - std::int64_t{across.length} * down.length < little) return {0, 0, width, height};
  return {across.from, down.from, across.length, down.length};
}

}  // namespace Plotvane
