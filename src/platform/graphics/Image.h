#pragma once

#include <cstddef>
#include <string>

#include "base/Codecs.h"
#include "platform/graphics/Geometry.h"

namespace Plotvane {

/// How the pixels of a picture are stored. 16-bit formats are little-endian words with the first-named
/// channel in the highest bits; the block formats hold 4 x 4 pixels a block.
enum class PixelFormat {
  RGB8,
  RGBA8,
  BGRA8,
  RGB565,
  RGBA4444,
  ARGB4444,
  Alpha8,
  RGBA16F,
  BC1,
  BC3,
  ETC1,
  ETC2RGB,
  ETC2RGBA1,
  ETC2RGBA8,
  PVRTC2RGB,
  PVRTC2RGBA,
  PVRTC4RGB,
  PVRTC4RGBA,
};

const char* NameOf(PixelFormat format);

/// Pixels in memory. Rows are tightly packed, row 0 is the bottom row, and the mip levels follow one another,
/// each half the size of the one before, rounded down but at least 1.
struct Image {
  PixelFormat format = PixelFormat::RGBA8;
  int width = 0;
  int height = 0;
  /// The size of the picture of which this is a smaller copy; 0 for its own.
  int fullWidth = 0;
  int fullHeight = 0;
  /// The area of the full image that is stored here, from 0 to 1.
  Rect cropArea{0, 0, 1, 1};
  int mipLevels = 1;
  /// Whether a texture made of this image gets smaller mip levels.
  bool generateMipmaps = false;
  Bytes pixels;
};

/// Size of one mip level in bytes; 0 if a side isn't positive.
std::size_t MipLevelBytes(PixelFormat format, int width, int height);

/// Bytes of a whole picture with all its levels.
std::size_t ImageBytes(PixelFormat format, int width, int height, int levels);

/// Whether the sizes are positive and the pixels are as many as the header says.
bool IsComplete(const Image& image);

/// A PNG file of the first level. RGBA8, RGB8 and BGRA8 only; empty for others.
Bytes EncodePng(const Image& image);

/// Writes a PNG file; gives the reason when it cannot.
std::string SavePng(const Image& image, const std::string& path);

}  // namespace Plotvane
