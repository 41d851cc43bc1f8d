#pragma once

#include "Bench.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"
#include "platform/window/Window.h"

namespace Plotvane::Bench {

/// A window that nobody sees, with a canvas to fill.
struct Screen {
  std::string error;
  const std::shared_ptr<const Font> font = Need(LoadDefaultFont(error), error);
  const std::unique_ptr<Window> window =
      Need(Window::Open({.width = 720, .height = 1280, .headless = true}, error), error);
  Ui::Canvas canvas{window->GetGraphics(), font};

  Screen() { canvas.SetSize(window->Width(), window->Height()); }

  /// Ends when it is drawn.
  void Draw() {
    canvas.Draw(window->Screen());
    window->GetGraphics().ReadTexel(window->Screen(), {});
  }
  void Frame() {
    canvas.Update(1 / 60.0f, {});
    Draw();
  }
};

}  // namespace Plotvane::Bench
