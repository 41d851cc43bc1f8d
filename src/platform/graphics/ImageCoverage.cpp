#include "platform/graphics/ImageCoverage.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace Plotvane {
namespace {

// The image is divided into square cells. Each cell is classified by its alpha channel, and cells of the same
// kind are then merged into rectangles.

constexpr int CellSizeTexels = 32;
constexpr int MinOpaqueAreaCells = 16;
/// With more areas, drawing their triangles costs more time than skipping transparent pixels saves.
constexpr std::size_t MaxAreas = 500;

enum class Cell : std::uint8_t { Transparent, Translucent, Opaque };

struct CellGrid {
  int columns, rows;
  std::vector<Cell> cells;

  Cell* Row(int row) { return &cells[static_cast<std::size_t>(row) * columns]; }
  const Cell* Row(int row) const { return &cells[static_cast<std::size_t>(row) * columns]; }
};

/// A rectangle of cells, from `left` and `bottom` up to but not including `right` and `top`.
struct CellRect {
  int left, bottom, right, top;

  int CellCount() const { return (right - left) * (top - bottom); }
};

/// Classifies a cell by the alpha values of its texels and of those directly around it, because texture
/// filtering blends neighbors.
Cell ClassifyCell(const Image& image, int column, int row) {
  const int left = std::max(0, column * CellSizeTexels - 1);
  const int right = std::min(image.width, (column + 1) * CellSizeTexels + 1);
  const int bottom = std::max(0, row * CellSizeTexels - 1);
  const int top = std::min(image.height, (row + 1) * CellSizeTexels + 1);
  // Combining the texels with bitwise operations is faster than comparing each alpha value. If all alpha
  // values are 255, their bitwise AND is 255. If all are 0, their bitwise OR is 0.
  std::uint32_t andOfTexels = ~0U, orOfTexels = 0;
  for (int y = bottom; y < top; ++y) {
    const std::uint8_t* texel = image.pixels.data() + (static_cast<std::size_t>(y) * image.width + left) * 4;
    for (int x = left; x < right; ++x, texel += 4) {
      std::uint32_t value;
      std::memcpy(&value, texel, sizeof value);
      andOfTexels &= value;
      orOfTexels |= value;
    }
  }
  constexpr std::uint32_t AlphaBits = 0xFF000000;
  if ((andOfTexels & AlphaBits) == AlphaBits) return Cell::Opaque;
  if ((orOfTexels & AlphaBits) == 0) return Cell::Transparent;
  return Cell::Translucent;
}

CellGrid ClassifyCells(const Image& image) {
  CellGrid grid{.columns = (image.width + CellSizeTexels - 1) / CellSizeTexels,
                .rows = (image.height + CellSizeTexels - 1) / CellSizeTexels,
                .cells = {}};
  for (int row = 0; row < grid.rows; ++row) {
    for (int column = 0; column < grid.columns; ++column)
      grid.cells.push_back(ClassifyCell(image, column, row));
  }
  return grid;
}

/// Returns rectangles that together cover exactly the cells for which `isWanted` returns true. Splits each
/// row into runs of wanted cells, and merges a run with the rectangle directly below it if both have the same
/// left and right edge.
std::vector<CellRect> FindRects(const CellGrid& grid, const auto& isWanted) {
  std::vector<CellRect> rects;
  for (int row = 0; row < grid.rows; ++row) {
    const Cell* const cells = grid.Row(row);
    for (int left = 0; left < grid.columns; ++left) {
      if (!isWanted(cells[left])) continue;
      int right = left + 1;
      while (right < grid.columns && isWanted(cells[right])) ++right;
      const auto below = std::ranges::find_if(rects, [&](const CellRect& rect) {
        return rect.top == row && rect.left == left && rect.right == right;
      });
      if (below == rects.end()) {
        rects.push_back({left, row, right, row + 1});
      } else {
        ++below->top;
      }
      left = right;  // the cell at `right` isn't wanted
    }
  }
  return rects;
}

void ClearCells(CellGrid& grid, const CellRect& rect) {
  for (int row = rect.bottom; row < rect.top; ++row)
    std::fill(grid.Row(row) + rect.left, grid.Row(row) + rect.right, Cell::Transparent);
}

/// Converts cells to texture coordinates. The last cell of a row or column may extend beyond the image.
ImageCoverage::Area ToTextureArea(const CellRect& rect, const Image& image) {
  const auto toCoordinate = [](int cell, int imageSize) {
    return static_cast<float>(std::min(cell * CellSizeTexels, imageSize)) / static_cast<float>(imageSize);
  };
  return {{toCoordinate(rect.left, image.width), toCoordinate(rect.bottom, image.height)},
          {toCoordinate(rect.right, image.width), toCoordinate(rect.top, image.height)}};
}

/// Finds the opaque and the translucent areas of an image with four 8-bit channels, the last of which is
/// alpha.
ImageCoverage AnalyzeAlpha(const Image& image) {
  CellGrid grid = ClassifyCells(image);
  ImageCoverage coverage{{}, {}};
  for (const CellRect& rect : FindRects(grid, [](Cell cell) { return cell == Cell::Opaque; })) {
    const bool isWholeImage = rect.CellCount() == grid.columns * grid.rows;
    // Small opaque areas remain in the grid and become part of the translucent ones.
    if (!isWholeImage && rect.CellCount() < MinOpaqueAreaCells) continue;
    coverage.opaque.push_back(ToTextureArea(rect, image));
    ClearCells(grid, rect);
  }
  for (const CellRect& rect : FindRects(grid, [](Cell cell) { return cell != Cell::Transparent; }))
    coverage.translucent.push_back(ToTextureArea(rect, image));
  return coverage;
}

}  // namespace

// Finds the opaque and translucent areas of an image, so that empty areas aren't drawn and opaque ones aren't
// blended. An image that can't be analyzed counts as translucent.
ImageCoverage ImageCoverage::AnalyzeTransparency(const Image& image) {
  constexpr Area WholeImage{{0, 0}, {1, 1}};
  switch (image.format) {
    case PixelFormat::RGB8:
    case PixelFormat::RGB565:
    case PixelFormat::ETC1:
    case PixelFormat::ETC2RGB:
      return {.opaque = {WholeImage}, .translucent = {}};
    case PixelFormat::RGBA8:
    case PixelFormat::BGRA8:
      break;
    default:
      return Unknown();
  }
  // Areas that are opaque at full size may be translucent in smaller mip levels, which average several
  // texels.
  const bool hasMipmaps = image.mipLevels > 1 || image.generateMipmaps;
  if (hasMipmaps || !IsComplete(image)) return Unknown();

  ImageCoverage coverage = AnalyzeAlpha(image);
  if (coverage.opaque.size() + coverage.translucent.size() > MaxAreas) return Unknown();
  return coverage;
}

}  // namespace Plotvane
