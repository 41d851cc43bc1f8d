#pragma once

#include <array>

#include <GLES3/gl3.h>

#include "platform/graphics/Image.h"

namespace Plotvane {

/// The OpenGL parameters of a pixel format.
struct PixelFormatGl {
  /// 0 if OpenGL ES doesn't support the format.
  GLint internalFormat = 0;
  /// For example GL_RGBA. 0 for compressed formats.
  GLenum format = 0;
  GLenum type = 0;
  /// The stored channels that shaders read as red, green, blue and alpha.
  std::array<GLint, 4> swizzle{GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
  /// Whether red and blue must be swapped in the pixels before the upload.
  bool swapsRedAndBlue = false;

  bool IsCompressed() const { return format == 0; }
  /// Whether the internal format doesn't specify the number of bits per channel. Storage for such formats
  /// can't be allocated with `glTexStorage2D`, only with the older `glTexImage2D`.
  bool IsUnsized() const { return static_cast<GLenum>(internalFormat) == format; }
};

/// Returns the OpenGL parameters for a pixel format. `allowBgra`: whether RGBA8 and BGRA8 may be stored as
/// unsized BGRA if the driver draws that faster. Such textures can't have mipmaps.
PixelFormatGl ToGlFormat(PixelFormat format, bool allowBgra = true);

}  // namespace Plotvane
