#pragma once

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// Runs an action at every tap. Its children are its label; its surface gives way under the finger.
class Button : public Element {
 public:
  std::function<void()> onClick;
  /// Where the last tap hit it, in the units of `Area`; in its middle when it was pressed by a key.
  Vec2 TappedPlace() const { return tappedPlace; }

  void Paint(ElementPainter& painter) const override;
  void Step(float seconds) override;
  bool TakesPointer() const override { return true; }
  bool IsControl() const override { return true; }
  void OnPointer(const PointerEvent& event) override;

  Button() = default;

 protected:
  Button(const Button& other) : Element(other) {}
  std::shared_ptr<Element> NewCopy() const override { return std::shared_ptr<Element>(new Button(*this)); }
  virtual void OnTap();
  /// What lies under the label.
  virtual void PaintSurface(ElementPainter& painter) const;

 private:
  Vec2 tappedPlace;
  bool pressed = false;
  bool hovered = false;
  float yielding = 0;  ///< 0 at rest, 1 when held down
};

}  // namespace Plotvane::Ui
