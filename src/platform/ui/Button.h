#pragma once

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Calls a handler when it's tapped. The children form the label. While pressed, the button shrinks a little
/// and gets brighter.
class Button : public Element {
 public:
  std::function<void()> onClick;
  /// Position of the last tap, in the coordinates of `Area`. If the button was activated with the keyboard,
  /// this is its center.
  Vec2 TapPosition() const { return tapPosition; }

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
  /// Paints the background of the label.
  virtual void PaintBackground(ElementPainter& painter) const;

 private:
  Vec2 tapPosition;
  bool isPressed = false;
  bool isHovered = false;
  float pressProgress = 0;  ///< progress of the animation from released (0) to pressed (1)
};

}  // namespace Plotvane::Ui
