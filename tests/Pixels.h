#pragma once

#include <cmath>
#include <memory>
#include <string>

#include <gmock/gmock.h>

#include "platform/window/Window.h"

namespace Plotvane::Testing {

/// Opens a window that isn't shown on screen. If that fails, reports a test failure and returns null.
inline std::unique_ptr<Window> OpenHeadless(int width, int height) {
  std::string error;
  auto window = Window::Open({.width = width, .height = height, .headless = true}, error);
  EXPECT_TRUE(window) << error;
  return window;
}

/// Returns the window that all tests of a program share, because opening one takes longer than most tests.
/// Textures and shaders of earlier tests are still there.
inline Window* SharedWindow(int width, int height) {
  static const std::unique_ptr<Window> window = OpenHeadless(width, height);
  if (window) window->Resize(width, height);
  return window.get();
}

/// Color with components from 0 to 255.
struct Pixel {
  int r = 0, g = 0, b = 0, a = 255;

  friend std::ostream& operator<<(std::ostream& out, const Pixel& p) {
    return out << "(" << p.r << ", " << p.g << ", " << p.b << ", " << p.a << ")";
  }
};

/// Returns a pixel of an RGBA8 image. y counts from the bottom.
inline Pixel PixelAt(const Image& image, int x, int y) {
  const std::size_t index = static_cast<std::size_t>(y) * image.width + x;
  const std::uint8_t* bytes = image.pixels.data() + 4 * index;
  return {bytes[0], bytes[1], bytes[2], bytes[3]};
}

/// Compares colors with a tolerance, because rounding differs between processors and graphics cards.
MATCHER_P2(IsColor, expected, tolerance, "is about " + testing::PrintToString(expected)) {
  return std::abs(arg.r - expected.r) <= tolerance && std::abs(arg.g - expected.g) <= tolerance &&
         std::abs(arg.b - expected.b) <= tolerance && std::abs(arg.a - expected.a) <= tolerance;
}
inline auto IsColor(const Pixel& expected) {
  return IsColor(expected, 6);
}

}  // namespace Plotvane::Testing
