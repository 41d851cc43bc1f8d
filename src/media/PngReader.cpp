#include <csetjmp>
#include <cstring>
#include <vector>

#include <png.h>

#include "media/ImageReaders.h"

namespace Plotvane::PngReader {
namespace {

/// Owns libpng's objects and passes the file's bytes to them.
struct Decoder {
  png_structp png = nullptr;
  png_infop info = nullptr;
  ByteView unreadBytes;

  explicit Decoder(ByteView file) : unreadBytes(file) {
    const auto onError = [](png_structp png, png_const_charp) { png_longjmp(png, 1); };
    const auto ignoreWarning = [](png_structp, png_const_charp) {};
    png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, onError, ignoreWarning);
    if (png) info = png_create_info_struct(png);
  }
  ~Decoder() { png_destroy_read_struct(&png, &info, nullptr); }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;

  static void ReadBytes(png_structp png, png_bytep output, size_t count) {
    auto& decoder = *static_cast<Decoder*>(png_get_io_ptr(png));
    if (count > decoder.unreadBytes.size()) png_error(png, "unexpected end of file");
    std::memcpy(output, decoder.unreadBytes.data(), count);
    decoder.unreadBytes = decoder.unreadBytes.subspan(count);
  }
};

/// Whether a file of `fileBytes` bytes can contain an image of this size. Without this limit, a tiny corrupt
/// file could take up hundreds of megabytes.
bool IsPlausibleSize(std::uint64_t width, std::uint64_t height, std::size_t fileBytes) {
  constexpr std::uint64_t MaxDeflateRatio = 1040;
  constexpr std::uint64_t MaxPixelsPerByte = 8;
  return width * height / MaxPixelsPerByte <= MaxDeflateRatio * fileBytes;
}

/// Decodes a file into `image`. libpng reports errors with a `longjmp` back into this function, which skips
/// destructors. Therefore the caller must own `rows`, although only this function uses it.
bool DecodeInto(Decoder& decoder, std::size_t fileBytes, Image& image, std::vector<png_bytep>& rows) {
  if (setjmp(png_jmpbuf(decoder.png))) return false;
  png_set_read_fn(decoder.png, &decoder, Decoder::ReadBytes);
  png_read_info(decoder.png, decoder.info);
  const png_uint_32 width = png_get_image_width(decoder.png, decoder.info);
  const png_uint_32 height = png_get_image_height(decoder.png, decoder.info);
  if (!Images::IsValidSize(width, height) || !IsPlausibleSize(width, height, fileBytes)) return false;

  // Convert all variants of the format to 8 bits per channel with alpha.
  png_set_expand(decoder.png);
  png_set_scale_16(decoder.png);
  png_set_gray_to_rgb(decoder.png);
  png_set_add_alpha(decoder.png, 0xFF, PNG_FILLER_AFTER);
  png_set_interlace_handling(decoder.png);
  png_read_update_info(decoder.png, decoder.info);

  image = Images::CreateImage(PixelFormat::RGBA8, static_cast<int>(width), static_cast<int>(height));
  // The file begins with the top row, the image with the bottom row.
  rows.resize(height);
  for (std::size_t y = 0; y < height; ++y) rows[height - 1 - y] = image.pixels.data() + y * width * 4;
  png_read_image(decoder.png, rows.data());
  return true;
}

}  // namespace

bool IsPng(ByteView file) {
  return file.size() >= 4 && std::memcmp(file.data(), "\x89PNG", 4) == 0;
}

std::optional<Image> Decode(ByteView file) {
  Decoder decoder(file);
  if (!decoder.info) return std::nullopt;
  Image image;
  std::vector<png_bytep> rows;
  if (!DecodeInto(decoder, file.size(), image, rows)) return std::nullopt;
  return image;
}

}  // namespace Plotvane::PngReader
