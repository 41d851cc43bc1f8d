#pragma once

#include <cmath>
#include <memory>
#include <string>

#include <gmock/gmock.h>

#include "platform/window/Window.h"

namespace Plotvane::Testing {

/// A window that nobody sees, or a failed test with the reason.
inline std::unique_ptr<Window> OpenHeadless(int width, int height) {
  std::string error;
  auto window = Window::Open({.width = width, .height = height, .headless = true}, error);
  EXPECT_TRUE(window) << error;
  return window;
}

/// The one window of a test program: to open one for each test takes longer than most tests. Its size and
/// picture are the test's own, its textures and shaders stay.
inline Window* SharedWindow(int width, int height) {
  static const std::unique_ptr<Window> window = OpenHeadless(width, height);
  if (window) window->Resize(width, height);
  return window.get();
}

/// The colour of a pixel of an RGBA8 picture, in whole numbers from 0 to 255. y counts from the bottom.
struct Pixel {
  int r = 0, g = 0, b = 0, a = 255;

  friend std::ostream& operator<<(std::ostream& out, const Pixel& p) {
    return out << "(" << p.r << ", " << p.g << ", " << p.b << ", " << p.a << ")";
  }
};

inline Pixel PixelAt(const Image& image, int x, int y) {
  const std::uint8_t* bytes = image.pixels.data() + 4 * (static_cast<std::size_t>(y) * image.width + x);
  return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

/// Processors round differently, so pixels are never compared exactly.
MATCHER_P2(IsColor, expected, tolerance, "is about " + testing::PrintToString(expected)) {
  return std::abs(arg.r - expected.r) <= tolerance && std::abs(arg.g - expected.g) <= tolerance &&
         std::abs(arg.b - expected.b) <= tolerance && std::abs(arg.a - expected.a) <= tolerance;
}
inline auto IsColor(const Pixel& expected) {
  return IsColor(expected, 6);
}

}  // namespace Plotvane::Testing
