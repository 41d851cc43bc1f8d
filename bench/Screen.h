#pragma once

#include "HeadlessWindow.h"
#include "platform/text/DefaultFont.h"
#include "platform/ui/Canvas.h"

namespace Plotvane::Bench {

/// A window that isn't shown on screen, with a canvas for UI elements.
struct Screen {
  std::string error;
  const std::shared_ptr<const Font> font = Require(LoadDefaultFont(error), error);
  const std::unique_ptr<Window> window = OpenWindow(720, 1280);
  Ui::Canvas canvas{window->GetGraphics(), font};

  Screen() { canvas.SetSize(window->Width(), window->Height()); }

  void Draw() {
    canvas.Draw(window->BackBuffer());
    // Returns when all drawing has finished. Takes about 0.1 ms itself.
    window->GetGraphics().ReadTexel(window->BackBuffer(), {});
  }
  /// Updates the canvas by 1/60 s and draws it.
  void RunFrame() {
    canvas.Update(1 / 60.0f, {});
    Draw();
  }
};

}  // namespace Plotvane::Bench
