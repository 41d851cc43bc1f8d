#pragma once

#include <string>

#include "app/Stage.h"
#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {

/// Finds elements on the application's screens and simulates taps on them.
class ScreenDriver {
 public:
  virtual ~ScreenDriver() = default;

  /// Returns the topmost visible element with that name or text, or null.
  Ui::Element* Find(const std::string& name) {
    return FindIn(GetStage().canvas.Root(), name, NonBreakingText::Apply(name));
  }
  /// Whether the loading screen is still more than half opaque.
  bool IsLoadingScreenVisible() {
    const Ui::Element* const screen = Find("screen");
    return screen && screen->transform.opacity > 0.5F;
  }

 protected:
  virtual Stage& GetStage() = 0;
  /// Must run a frame with the input from `ConsumeInput`.
  virtual void Frame() = 0;

  /// Returns the input of this frame. Presses and releases last for one frame only.
  Input ConsumeInput() {
    const Input taken = input;
    input.pointerPressed = input.pointerReleased = input.backPressed = input.spacePressed = false;
    return taken;
  }
  Vec2 CenterPixel(const Ui::Element& element) {
    Ui::Canvas& canvas = GetStage().canvas;
    canvas.LayOutNow();
    return element.ToCanvas().Apply(element.Area().Center()) * canvas.PixelsPerUnit();
  }
  void TapAt(Vec2 pixel) {
    input.pointer = pixel;
    input.pointerInside = input.pointerPressed = input.pointerDown = true;
    Frame();
    input.pointerDown = false;
    input.pointerReleased = true;
    Frame();
  }

  Input input;

 private:
  static Ui::Element* FindIn(Ui::Element& element, const std::string& name, const std::string& shown) {
    if (!element.IsActive()) return nullptr;
    const auto& children = element.Children();
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
      if (Ui::Element* const found = FindIn(**child, name, shown)) return found;
    }
    const auto* const text = dynamic_cast<const Ui::Text*>(&element);
    const bool isMeant =
        element.name == name || (text && (text->GetText() == shown || text->GetText() == name));
    return isMeant ? &element : nullptr;
  }
};

}  // namespace Plotvane
