#pragma once

#include <array>

#include <GLES3/gl3.h>

#include "platform/graphics/Image.h"

namespace Plotvane {

/// How OpenGL is told of a pixel format.
struct PixelFormatGl {
  GLint internalFormat = 0;
  GLenum layout = 0;  ///< 0 for block formats
  GLenum type = 0;
  /// Which stored channel a shader reads as red, green, blue and alpha.
  std::array<GLint, 4> channels{GL_RED, GL_GREEN, GL_BLUE, GL_ALPHA};
  /// Whether the pixels have to arrive with red and blue in each other's place.
  bool swapsRedAndBlue = false;

  bool IsBlocks() const { return layout == 0; }
  /// Only older functions take formats that don't say how large a channel is.
  bool IsUnsized() const { return static_cast<GLenum>(internalFormat) == layout; }
};

/// Internal format 0 means that OpenGL ES has none. Some drivers have another format that is quicker to draw,
/// but doesn't suit every picture.
PixelFormatGl DescribeForGl(PixelFormat format, bool mayBeQuicker = true);

}  // namespace Plotvane
