#include "platform/ui/Toggle.h"

#include <algorithm>

#include "platform/ui/Attribute.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float SwitchWidth = 88, SwitchHeight = 50, KnobMargin = 5;
constexpr float KnobShadow = 5;
constexpr float OffKnobOpacity = 0.7f;
constexpr float SwitchSeconds = 0.14f;

Color Interpolate(const Color& from, const Color& to, float progress) {
  const auto mix = [progress](float a, float b) { return a + (b - a) * progress; };
  return {mix(from.r, to.r), mix(from.g, to.g), mix(from.b, to.b), mix(from.a, to.a)};
}

}  // namespace

// Copies the settings and the value, but not the handlers and the pressed or hovered state.
Toggle::Toggle(const Toggle& other)
    : Button(other),
      group(other.group),
      isOn(other.isOn),
      switchProgress(other.switchProgress),
      fillWhenOn(other.fillWhenOn) {}

void Toggle::SetOn(bool value) {
  if (isOn == value) return;
  if (value && !group.empty()) TurnOffOthersInGroup();
  isOn = value;
  ShowChildForCurrentState();
  const auto handler = onChange;  // a copy, as the handler may remove the toggle
  if (handler) handler(isOn);
}

void Toggle::TurnOffOthersInGroup() {
  if (!Parent()) return;
  const auto siblings = Parent()->Children();  // a copy, as `onChange` may add or remove elements
  for (const auto& sibling : siblings) {
    auto* other = dynamic_cast<Toggle*>(sibling.get());
    if (other && other != this && other->group == group) other->SetOn(false);
  }
}

void Toggle::ShowChildForCurrentState() {
  if (Element* onChild = FindChild("on")) onChild->SetActive(isOn);
  if (Element* offChild = FindChild("off")) offChild->SetActive(!isOn);
}

void Toggle::OnTap() {
  if (group.empty() || !isOn) SetOn(!isOn);
  Button::OnTap();
}

void Toggle::Update(float seconds) {
  Button::Update(seconds);
  const float step = seconds / SwitchSeconds;
  switchProgress = std::clamp(switchProgress + (isOn ? step : -step), 0.0f, 1.0f);
}

float Toggle::ContentWidth(float availableWidth) const {
  return Children().empty() ? SwitchWidth : Button::ContentWidth(availableWidth);
}

float Toggle::ContentHeight(float width) const {
  return Children().empty() ? SwitchHeight : Button::ContentHeight(width);
}

void Toggle::PaintBackground(ElementPainter& painter) const {
  Background currentBackground = background;
  currentBackground.fill = Interpolate(background.fill, fillWhenOn, switchProgress);
  if (Children().empty()) {
    PaintSwitch(painter, currentBackground);
  } else {
    painter.DrawBackground(currentBackground, Bounds());
  }
}

// Draws the toggle as a switch: a round knob that is at the left end of its track when off, and at the right
// end when on.
void Toggle::PaintSwitch(ElementPainter& painter, Background trackStyle) const {
  const Vec2 center = Bounds().Center();
  const Rect track{center.x - SwitchWidth / 2, center.y - SwitchHeight / 2, SwitchWidth, SwitchHeight};
  trackStyle.radius = SwitchHeight / 2;
  painter.DrawBackground(trackStyle, track);

  const float knobSize = SwitchHeight - 2 * KnobMargin;
  const float knobRange = SwitchWidth - SwitchHeight;
  const Rect knob{track.x + KnobMargin + knobRange * switchProgress, track.y + KnobMargin, knobSize,
                  knobSize};
  const Color knobColor{1, 1, 1, OffKnobOpacity + (1 - OffKnobOpacity) * switchProgress};
  painter.DrawBackground({.fill = knobColor, .radius = knobSize / 2, .shadow = KnobShadow}, knob);
}

bool Toggle::ReadTypeSpecificAttribute(const Attribute& attribute) {
  if (attribute.name == "on") {
    isOn = attribute.AsBool();
    switchProgress = isOn ? 1 : 0;
    return true;
  }
  if (attribute.name == "on-fill") return Assign(fillWhenOn, attribute.AsColor());
  if (attribute.name == "group") return Assign(group, attribute.value);
  return false;
}

}  // namespace Plotvane::Ui
