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
  /// Runs one frame of the application. Implementations must pass it the input from `ConsumeInput`.
  virtual void RunFrame() = 0;

  /// Returns the input for this frame. Then resets presses and releases, because they last for one frame
  /// only.
  Input ConsumeInput() {
    const Input current = input;
    input.pointerPressed = input.pointerReleased = input.backPressed = input.spacePressed = false;
    return current;
  }
  Vec2 CenterPixel(const Ui::Element& element) {
    Ui::Canvas& canvas = GetStage().canvas;
    canvas.LayOutNow();
    return element.TransformToCanvas().Apply(element.Bounds().Center()) * canvas.PixelsPerUnit();
  }
  void TapAt(Vec2 pixel) {
    input.pointer = pixel;
    input.pointerInside = input.pointerPressed = input.pointerDown = true;
    RunFrame();
    input.pointerDown = false;
    input.pointerReleased = true;
    RunFrame();
  }

  Input input;

 private:
  /// `text` is the name as it would be displayed. Searches backwards, because later children cover earlier
  /// ones.
  static Ui::Element* FindIn(Ui::Element& element, const std::string& name, const std::string& text) {
    if (!element.IsActive()) return nullptr;
    const auto& children = element.Children();
    for (auto child = children.rbegin(); child != children.rend(); ++child) {
      if (Ui::Element* const found = FindIn(**child, name, text)) return found;
    }
    if (element.name == name) return &element;
    const auto* const label = dynamic_cast<const Ui::Text*>(&element);
    const bool hasText = label && (label->GetText() == text || label->GetText() == name);
    return hasText ? &element : nullptr;
  }
};

}  // namespace Plotvane
