#pragma once

#include <string>

#include "app/Stage.h"
#include "platform/ui/Text.h"
#include "ui/common/NonBreakingText.h"

namespace Plotvane {

/// Somebody in front of the game, who finds things on its screens and taps on them.
class Tapper {
 public:
  virtual ~Tapper() = default;

  /// The topmost shown element of that name or with that text.
  Ui::Element* Find(const std::string& name) {
    return FindIn(TheStage().canvas.Root(), name, NonBreakingText::Apply(name));
  }
  /// Whether the loading screen, which fades away, still hides more than it shows.
  bool IsCovered() {
    const Ui::Element* const screen = Find("screen");
    return screen && screen->transform.opacity > 0.5F;
  }

 protected:
  virtual Stage& TheStage() = 0;
  /// Runs one, which is told of `TakeInput`.
  virtual void Frame() = 0;

  /// What goes down in one frame is only held in the next.
  Input TakeInput() {
    const Input taken = input;
    input.pointerPressed = input.pointerReleased = input.backPressed = input.spacePressed = false;
    return taken;
  }
  /// The pixel in its middle.
  Vec2 MiddleOf(const Ui::Element& element) {
    Ui::Canvas& canvas = TheStage().canvas;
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
