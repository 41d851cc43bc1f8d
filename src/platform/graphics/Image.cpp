#include "platform/graphics/Image.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstring>

#include <png.h>

namespace Plotvane {

namespace {

/// Images with this many mip levels are rejected as corrupt: even the largest possible image has fewer.
constexpr int MaxMipLevels = 32;

struct FormatInfo {
  PixelFormat format;
  const char* name;
  /// Size of a block in pixels. Uncompressed formats have blocks of one pixel.
  int blockWidth, blockHeight;
  int blockBytes;
  /// Minimum number of blocks horizontally and vertically.
  int minBlocks = 1;
};

constexpr FormatInfo Formats[] = {
    {PixelFormat::RGB8, "RGB8", 1, 1, 3},
    {PixelFormat::RGBA8, "RGBA8", 1, 1, 4},
    {PixelFormat::BGRA8, "BGRA8", 1, 1, 4},
    {PixelFormat::RGB565, "RGB565", 1, 1, 2},
    {PixelFormat::RGBA4444, "RGBA4444", 1, 1, 2},
    {PixelFormat::ARGB4444, "ARGB4444", 1, 1, 2},
    {PixelFormat::Alpha8, "Alpha8", 1, 1, 1},
    {PixelFormat::RGBA16F, "RGBA16F", 1, 1, 8},
    {PixelFormat::BC1, "BC1", 4, 4, 8},
    {PixelFormat::BC3, "BC3", 4, 4, 16},
    {PixelFormat::ETC1, "ETC1", 4, 4, 8},
    {PixelFormat::ETC2RGB, "ETC2 RGB", 4, 4, 8},
    {PixelFormat::ETC2RGBA1, "ETC2 RGBA1", 4, 4, 8},
    {PixelFormat::ETC2RGBA8, "ETC2 RGBA8", 4, 4, 16},
    {PixelFormat::PVRTC2RGB, "PVRTC 2 bit RGB", 8, 4, 8, 2},
    {PixelFormat::PVRTC2RGBA, "PVRTC 2 bit RGBA", 8, 4, 8, 2},
    {PixelFormat::PVRTC4RGB, "PVRTC 4 bit RGB", 4, 4, 8, 2},
    {PixelFormat::PVRTC4RGBA, "PVRTC 4 bit RGBA", 4, 4, 8, 2},
};

const FormatInfo& GetFormatInfo(PixelFormat format) {
  return *std::find_if(std::begin(Formats), std::end(Formats),
                       [&](const FormatInfo& info) { return info.format == format; });
}

/// Callback of libpng: appends data to the `Bytes` that were passed to `png_set_write_fn`.
void AppendToFile(png_structp png, png_bytep data, std::size_t size) {
  auto& file = *static_cast<Bytes*>(png_get_io_ptr(png));
  file.insert(file.end(), data, data + size);
}

}  // namespace

const char* NameOf(PixelFormat format) {
  return GetFormatInfo(format).name;
}

std::size_t MipLevelBytes(PixelFormat format, int width, int height) {
  if (width <= 0 || height <= 0) return 0;
  const FormatInfo& info = GetFormatInfo(format);
  const auto countBlocks = [&](int pixels, int blockSize) {
    const int roundedUp = (pixels - 1) / blockSize + 1;
    return static_cast<std::size_t>(std::max(roundedUp, info.minBlocks));
  };
  return countBlocks(width, info.blockWidth) * countBlocks(height, info.blockHeight) *
         static_cast<std::size_t>(info.blockBytes);
}

std::size_t ImageBytes(PixelFormat format, int width, int height, int mipLevels) {
  std::size_t sum = 0;
  for (int level = 0; level < std::min(mipLevels, MaxMipLevels); ++level) {
    sum += MipLevelBytes(format, width, height);
    width = std::max(1, width / 2);
    height = std::max(1, height / 2);
  }
  return sum;
}

bool IsComplete(const Image& image) {
  return image.width > 0 && image.height > 0 && image.mipLevels > 0 && image.mipLevels < MaxMipLevels &&
         image.pixels.size() == ImageBytes(image.format, image.width, image.height, image.mipLevels);
}

/// Encodes an image as a PNG file. Returns an empty buffer if its pixel format isn't supported.
Bytes EncodePng(const Image& image) {
  const bool hasAlpha = image.format == PixelFormat::RGBA8 || image.format == PixelFormat::BGRA8;
  const bool isSupported = hasAlpha || image.format == PixelFormat::RGB8;
  if (!isSupported || !IsComplete(image)) return {};

  Bytes file;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png ? png_create_info_struct(png) : nullptr;
  // On errors, libpng jumps back here, and `setjmp` returns a nonzero value.
  if (!info || setjmp(png_jmpbuf(png))) {
    png_destroy_write_struct(&png, &info);
    return {};
  }
  png_set_write_fn(png, &file, AppendToFile, nullptr);
  constexpr int FastCompression = 3;
  png_set_compression_level(png, FastCompression);
  constexpr int BitDepth = 8;
  png_set_IHDR(png, info, static_cast<png_uint_32>(image.width), static_cast<png_uint_32>(image.height),
               BitDepth, hasAlpha ? PNG_COLOR_TYPE_RGBA : PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_write_info(png, info);
  if (image.format == PixelFormat::BGRA8) png_set_bgr(png);
  const std::size_t rowBytes = MipLevelBytes(image.format, image.width, 1);
  // PNG files begin with the top row, images in memory with the bottom row.
  for (int row = image.height - 1; row >= 0; --row) {
    png_write_row(png, image.pixels.data() + static_cast<std::size_t>(row) * rowBytes);
  }
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);
  return file;
}

ErrorMessage SavePng(const Image& image, const std::string& path) {
  const Bytes file = EncodePng(image);
  if (file.empty()) return "This image can't be stored as PNG";
  std::FILE* output = std::fopen(path.c_str(), "wb");
  const bool isWritten = output && std::fwrite(file.data(), 1, file.size(), output) == file.size();
  // Closing the file can fail, too, because it flushes the buffer.
  const bool isClosed = output && std::fclose(output) == 0;
  return isWritten && isClosed ? "" : path + ": " + std::strerror(errno);
}

}  // namespace Plotvane
