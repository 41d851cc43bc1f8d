#pragma once

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Calls `onClick` when the player taps the button. The children form the label. While pressed, the button
/// shrinks a little and gets brighter.
class Button : public Element {
 public:
  std::function<void()> onClick;
  /// Returns the position of the last tap in the coordinates of `Bounds`. If the keyboard activated the
  /// button, this is its center.
  Vec2 LastTapPosition() const { return lastTapPosition; }

  void Paint(ElementPainter& painter) const override;
  void Update(float seconds) override;
  bool AcceptsPointer() const override { return true; }
  bool IsControl() const override { return true; }
  void OnPointer(const PointerEvent& event) override;

  Button() = default;

 protected:
  Button(const Button& other) : Element(other) {}
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::shared_ptr<Element>(new Button(*this));
  }
  virtual void OnTap();
  virtual void PaintBackground(ElementPainter& painter) const;

 private:
  void PaintHighlight(ElementPainter& painter) const;

  Vec2 lastTapPosition;
  bool isPressed = false;
  bool isHovered = false;
  float pressProgress = 0;  ///< progress of the animation from released (0) to pressed (1)
};

}  // namespace Plotvane::Ui
