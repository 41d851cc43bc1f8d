#include "platform/ui/Button.h"

#include <algorithm>

#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float YieldSeconds = 0.08f;
constexpr float YieldScale = 0.03f;
constexpr float HeldGleam = 0.2f, HoverGleam = 0.16f;

}  // namespace

void Button::OnTap() {
  const auto action = onClick;  // it may give the button another one, or remove it
  if (action) action();
}

void Button::OnPointer(const PointerEvent& event) {
  switch (event.phase) {
    case PointerEvent::Phase::Press:
    case PointerEvent::Phase::Drag:
      pressed = event.inside;
      break;
    case PointerEvent::Phase::Release:
      pressed = false;
      tappedPlace = event.position;
      if (event.inside) OnTap();
      break;
    case PointerEvent::Phase::Cancel:
      pressed = false;
      break;
    case PointerEvent::Phase::Enter:
    case PointerEvent::Phase::Leave:
      hovered = event.phase == PointerEvent::Phase::Enter;
      break;
    case PointerEvent::Phase::Wheel:
      break;
  }
}

void Button::Step(float seconds) {
  const float way = seconds / YieldSeconds;
  yielding = std::clamp(yielding + (pressed ? way : -way), 0.0f, 1.0f);
}

void Button::Paint(ElementPainter& painter) const {
  const float scale = 1 - YieldScale * yielding;
  const Vec2 middle = Area().Center();
  const auto state = painter.Enter(Affine::Placement(middle * (1 - scale), 0, {scale, scale}), 1);
  PaintSurface(painter);
  PaintChildren(painter);
  // Above the children, as a picture may cover all of the button.
  const float gleam = std::max(HeldGleam * yielding, hovered ? HoverGleam : 0);
  const bool hasSurface = look.fill.a > 0 || look.radius > 0;
  if (gleam > 0 && hasSurface) painter.DrawBox(Area(), {1, 1, 1, gleam}, look.radius);
}

void Button::PaintSurface(ElementPainter& painter) const {
  painter.DrawLook(look, Area());
}

}  // namespace Plotvane::Ui
