#include "platform/ui/Button.h"

#include <algorithm>

#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float PressSeconds = 0.08f;
constexpr float PressShrink = 0.03f;
/// Opacity of the white layer that brightens the button.
constexpr float PressHighlight = 0.2f, HoverHighlight = 0.16f;

}  // namespace

void Button::OnTap() {
  const auto handler = onClick;  // a copy, as the handler may replace `onClick` or remove the button
  if (handler) handler();
}

// Tracks whether the button is pressed or hovered. Releasing it counts as a tap if the pointer is still
// inside.
void Button::OnPointer(const PointerEvent& event) {
  switch (event.phase) {
    case PointerEvent::Phase::Press:
    case PointerEvent::Phase::Drag:
      isPressed = event.isInside;
      break;
    case PointerEvent::Phase::Release:
      isPressed = false;
      lastTapPosition = event.position;
      if (event.isInside) OnTap();
      break;
    case PointerEvent::Phase::Cancel:  // for example, if the press has become a drag that scrolls the page
      isPressed = false;
      break;
    case PointerEvent::Phase::Enter:
      isHovered = true;
      break;
    case PointerEvent::Phase::Leave:
      isHovered = false;
      break;
    case PointerEvent::Phase::Wheel:
      break;
  }
}

void Button::Update(float seconds) {
  const float step = seconds / PressSeconds;
  pressProgress = std::clamp(pressProgress + (isPressed ? step : -step), 0.0f, 1.0f);
}

void Button::Paint(ElementPainter& painter) const {
  // While pressed, the button shrinks towards its center. The offset keeps the center in place.
  const float scale = 1 - PressShrink * pressProgress;
  const Vec2 offset = Bounds().Center() * (1 - scale);
  const Affine shrink = Affine::FromPositionRotationScale(offset, /*radians=*/0, {scale, scale});
  const auto transformScope = painter.ScopedTransform(shrink, /*opacity=*/1);
  PaintBackground(painter);
  PaintChildren(painter);
  // The highlight is drawn above the children, as an image may cover the whole button.
  PaintHighlight(painter);
}

// Brightens the button while it's pressed or hovered.
void Button::PaintHighlight(ElementPainter& painter) const {
  const float highlight = std::max(PressHighlight * pressProgress, isHovered ? HoverHighlight : 0);
  // On a button without a fill and without rounded corners, the highlight would appear as a white rectangle.
  const bool canBeHighlighted = background.fill.a > 0 || background.radius > 0;
  if (highlight > 0 && canBeHighlighted) painter.FillBox(Bounds(), {1, 1, 1, highlight}, background.radius);
}

void Button::PaintBackground(ElementPainter& painter) const {
  painter.DrawBackground(background, Bounds());
}

}  // namespace Plotvane::Ui
