#pragma once

#include "Bench.h"
#include "platform/window/Window.h"

namespace Plotvane::Bench {

/// Opens a window that isn't shown on screen.
inline std::unique_ptr<Window> OpenWindow(int width, int height) {
  std::string error;
  auto window = Window::Open({.width = width, .height = height, .headless = true}, error);
  return Require(std::move(window), error);
}

/// Returns when all drawing has finished. Graphics drivers work in the background, so that measuring only the
/// drawing calls would say little.
inline void WaitForDrawing(Window& window) {
  window.GetGraphics().ReadPixels(*window.BackBuffer(), 0, 0, 1, 1);
}

}  // namespace Plotvane::Bench
