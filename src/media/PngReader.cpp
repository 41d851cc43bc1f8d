#include <csetjmp>
#include <cstring>
#include <vector>

#include <png.h>

#include "media/ImageReaders.h"

namespace Plotvane::PngReader {
namespace {

struct Reader {
  png_structp png = nullptr;
  png_infop info = nullptr;
  ByteView rest;

  Reader() {
    png = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, png_const_charp) { png_longjmp(png, 1); },
        [](png_structp, png_const_charp) {});
    if (png) info = png_create_info_struct(png);
  }
  ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  static void Read(png_structp png, png_bytep out, size_t count) {
    auto& reader = *static_cast<Reader*>(png_get_io_ptr(png));
    if (count > reader.rest.size()) png_error(png, "cut short");
    std::memcpy(out, reader.rest.data(), count);
    reader.rest = reader.rest.subspan(count);
  }
};

/// Errors jump out of libpng back into this function: it must own nothing that needs a destructor.
bool Read(Reader& reader, ByteView file, Image& image, std::vector<png_bytep>& rows) {
  if (setjmp(png_jmpbuf(reader.png))) return false;
  png_set_read_fn(reader.png, &reader, Reader::Read);
  png_read_info(reader.png, reader.info);
  const png_uint_32 width = png_get_image_width(reader.png, reader.info);
  const png_uint_32 height = png_get_image_height(reader.png, reader.info);
  // Deflate packs a thousandfold at best, and a pixel takes a bit or more.
  if (!Images::IsValidSize(width, height) ||
      std::uint64_t{width} * height / 8 > 1040 * std::uint64_t{file.size()}) {
    return false;
  }

  png_set_expand(reader.png);
  png_set_scale_16(reader.png);
  png_set_gray_to_rgb(reader.png);
  png_set_add_alpha(reader.png, 0xFF, PNG_FILLER_AFTER);
  png_set_interlace_handling(reader.png);
  png_read_update_info(reader.png, reader.info);

  image = Images::Make(PixelFormat::RGBA8, static_cast<int>(width), static_cast<int>(height));
  rows.resize(height);
  for (std::size_t y = 0; y < height; ++y) rows[height - 1 - y] = image.pixels.data() + y * width * 4;
  png_read_image(reader.png, rows.data());
  return true;
}

}  // namespace

bool IsPng(ByteView file) {
  return file.size() >= 4 && std::memcmp(file.data(), "\x89PNG", 4) == 0;
}

std::optional<Image> Decode(ByteView file) {
  Reader reader;
  reader.rest = file;
  Image image;
  std::vector<png_bytep> rows;
  if (!reader.info || !Read(reader, file, image, rows)) return std::nullopt;
  return image;
}

}  // namespace Plotvane::PngReader
