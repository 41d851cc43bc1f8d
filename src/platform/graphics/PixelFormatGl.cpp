#include "platform/graphics/PixelFormatGl.h"

#include <string_view>

#include <GLES2/gl2ext.h>

namespace Plotvane {
namespace {

std::string_view GetGlString(GLenum name) {
  const auto* const text = reinterpret_cast<const char*>(glGetString(name));
  return text ? text : "";
}

/// Whether the driver draws BGRA textures faster than RGBA. Mesa's software renderer llvmpipe copies images
/// several times as fast if textures and render targets are BGRA, like the window. On GPUs, the channel order
/// makes no difference.
bool PrefersBgra() {
  static const bool prefersBgra =
      GetGlString(GL_RENDERER).find("llvmpipe") != std::string_view::npos &&
      GetGlString(GL_EXTENSIONS).find("GL_EXT_texture_format_BGRA8888") != std::string_view::npos;
  return prefersBgra;
}

}  // namespace

PixelFormatGl ToGlFormat(PixelFormat format, bool allowBgra) {
  const bool canBeBgra = format == PixelFormat::RGBA8 || format == PixelFormat::BGRA8;
  if (canBeBgra && allowBgra && PrefersBgra()) {
    return {.internalFormat = GL_BGRA_EXT,
            .format = GL_BGRA_EXT,
            .type = GL_UNSIGNED_BYTE,
            .swapsRedAndBlue = format == PixelFormat::RGBA8};
  }
  switch (format) {
    case PixelFormat::RGB8:
      return {GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE};
    case PixelFormat::RGBA8:
      return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
    case PixelFormat::BGRA8:
      return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, {GL_BLUE, GL_GREEN, GL_RED, GL_ALPHA}};
    case PixelFormat::RGB565:
      return {GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5};
    case PixelFormat::RGBA4444:
      return {GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4};
    case PixelFormat::ARGB4444:
      return {GL_RGBA4, GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, {GL_GREEN, GL_BLUE, GL_ALPHA, GL_RED}};
    case PixelFormat::Alpha8:
      return {GL_R8, GL_RED, GL_UNSIGNED_BYTE, {GL_ONE, GL_ONE, GL_ONE, GL_RED}};
    case PixelFormat::RGBA16F:
      return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT};
    case PixelFormat::BC1:
      return {GL_COMPRESSED_RGBA_S3TC_DXT1_EXT};
    case PixelFormat::BC3:
      return {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT};
    case PixelFormat::ETC1:  // ETC2 is backward compatible with ETC1
    case PixelFormat::ETC2RGB:
      return {GL_COMPRESSED_RGB8_ETC2};
    case PixelFormat::ETC2RGBA1:
      return {GL_COMPRESSED_RGB8_PUNCHTHROUGH_ALPHA1_ETC2};
    case PixelFormat::ETC2RGBA8:
      return {GL_COMPRESSED_RGBA8_ETC2_EAC};
    case PixelFormat::PVRTC2RGB:
    case PixelFormat::PVRTC2RGBA:
    case PixelFormat::PVRTC4RGB:
    case PixelFormat::PVRTC4RGBA:
      break;
  }
  return {};
}

}  // namespace Plotvane
