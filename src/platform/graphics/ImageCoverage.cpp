#include "platform/graphics/ImageCoverage.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace Plotvane {
namespace {

constexpr int CellSide = 32;         // texels
constexpr int LeastOpaqueArea = 16;  // cells
/// More of them cost more than they save.
constexpr std::size_t MostParts = 500;

enum class Cell : std::uint8_t { Empty, Translucent, Opaque };

struct Block {
  int left, bottom, right, top;  // cells
};

/// What the texels of a cell and those around it have in common.
Cell Examine(const Image& image, int column, int row) {
  const int left = std::max(0, column * CellSide - 1),
            right = std::min(image.width, (column + 1) * CellSide + 1);
  const int bottom = std::max(0, row * CellSide - 1), top = std::min(image.height, (row + 1) * CellSide + 1);
  std::uint32_t every = ~0U, any = 0;
  for (int y = bottom; y < top; ++y) {
    const std::uint8_t* texel = image.pixels.data() + (static_cast<std::size_t>(y) * image.width + left) * 4;
    for (int x = left; x < right; ++x, texel += 4) {
      std::uint32_t value;
      std::memcpy(&value, texel, sizeof value);
      every &= value;
      any |= value;
    }
  }
  constexpr std::uint32_t alpha = 0xFF000000;
  return (every & alpha) == alpha ? Cell::Opaque : (any & alpha) ? Cell::Translucent : Cell::Empty;
}

/// Rectangles that hold exactly the wanted cells: runs in a row, joined to equal ones in the row below.
std::vector<Block> Join(const std::vector<Cell>& cells, int columns, const auto& isWanted) {
  std::vector<Block> blocks;
  const int rows = static_cast<int>(cells.size()) / columns;
  for (int row = 0; row < rows; ++row) {
    const Cell* line = &cells[static_cast<std::size_t>(row) * columns];
    for (int left = 0; left < columns; ++left) {
      if (!isWanted(line[left])) continue;
      int right = left + 1;
      while (right < columns && isWanted(line[right])) ++right;
      const auto below = std::ranges::find_if(blocks, [&](const Block& block) {
        return block.top == row && block.left == left && block.right == right;
      });
      if (below == blocks.end()) {
        blocks.push_back({left, row, right, row + 1});
      } else {
        ++below->top;
      }
      left = right;
    }
  }
  return blocks;
}

}  // namespace

ImageCoverage ImageCoverage::Of(const Image& image) {
  const std::vector<Part> whole{{{0, 0}, {1, 1}}};
  switch (image.format) {
    case PixelFormat::RGB8:
    case PixelFormat::RGB565:
    case PixelFormat::ETC1:
    case PixelFormat::ETC2RGB:
      return {whole, {}};
    case PixelFormat::RGBA8:
    case PixelFormat::BGRA8:
      break;
    default:
      return {{}, whole};
  }
  // Smaller levels mix more texels.
  if (image.mipLevels > 1 || image.generateMipmaps || !IsComplete(image)) return {{}, whole};

  const int columns = (image.width + CellSide - 1) / CellSide,
            rows = (image.height + CellSide - 1) / CellSide;
  std::vector<Cell> cells;
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) cells.push_back(Examine(image, column, row));
  }
  const auto place = [](int line, int size) {
    return static_cast<float>(std::min(line * CellSide, size)) / static_cast<float>(size);
  };
  const auto partOf = [&](const Block& block) {
    return Part{{place(block.left, image.width), place(block.bottom, image.height)},
                {place(block.right, image.width), place(block.top, image.height)}};
  };

  ImageCoverage shape{{}, {}};
  for (const Block& block : Join(cells, columns, [](Cell cell) { return cell == Cell::Opaque; })) {
    const bool isAll = block.right - block.left == columns && block.top - block.bottom == rows;
    if (!isAll && (block.right - block.left) * (block.top - block.bottom) < LeastOpaqueArea) continue;
    shape.opaque.push_back(partOf(block));
    for (int row = block.bottom; row < block.top; ++row) {
      std::fill_n(&cells[static_cast<std::size_t>(row) * columns + block.left], block.right - block.left,
                  Cell::Empty);
    }
  }
  for (const Block& block : Join(cells, columns, [](Cell cell) { return cell != Cell::Empty; })) {
    shape.translucent.push_back(partOf(block));
  }
  if (shape.opaque.size() + shape.translucent.size() > MostParts) return {{}, whole};
  return shape;
}

}  // namespace Plotvane
