#include "platform/ui/Toggle.h"

#include <algorithm>

#include "platform/ui/Attribute.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float SwitchWidth = 88, SwitchHeight = 50, KnobGap = 5;
constexpr float TurnSeconds = 0.14f;

Color Mix(const Color& a, const Color& b, float part) {
  const auto mix = [part](float from, float to) { return from + (to - from) * part; };
  return {mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(a.a, b.a)};
}

}  // namespace

Toggle::Toggle(const Toggle& other)
    : Button(other), group(other.group), on(other.on), turned(other.turned), onFill(other.onFill) {}

void Toggle::SetOn(bool value) {
  if (on == value) return;
  if (value && !group.empty() && Parent()) {
    const auto siblings = Parent()->Children();
    for (const auto& sibling : siblings) {
      auto* other = dynamic_cast<Toggle*>(sibling.get());
      if (other && other != this && other->group == group) other->SetOn(false);
    }
  }
  on = value;
  ShowState();
  const auto action = onChange;
  if (action) action(on);
}

void Toggle::ShowState() {
  if (Element* shownOn = Child("on")) shownOn->SetActive(on);
  if (Element* shownOff = Child("off")) shownOff->SetActive(!on);
}

void Toggle::OnTap() {
  if (group.empty() || !on) SetOn(!on);
  Button::OnTap();
}

void Toggle::Step(float seconds) {
  Button::Step(seconds);
  const float way = seconds / TurnSeconds;
  turned = std::clamp(turned + (on ? way : -way), 0.0f, 1.0f);
}

float Toggle::ContentWidth(float room) const {
  return Children().empty() ? SwitchWidth : Button::ContentWidth(room);
}

float Toggle::ContentHeight(float width) const {
  return Children().empty() ? SwitchHeight : Button::ContentHeight(width);
}

void Toggle::PaintSurface(ElementPainter& painter) const {
  Look shown = look;
  shown.fill = Mix(look.fill, onFill, turned);
  if (!Children().empty()) return painter.DrawLook(shown, Area());

  const Vec2 middle = Area().Center();
  const Rect track{middle.x - SwitchWidth / 2, middle.y - SwitchHeight / 2, SwitchWidth, SwitchHeight};
  shown.radius = SwitchHeight / 2;
  painter.DrawLook(shown, track);
  const float knob = SwitchHeight - 2 * KnobGap;
  const float way = SwitchWidth - SwitchHeight;
  Look round{.fill = {1, 1, 1, 0.7f + 0.3f * turned}, .radius = knob / 2, .shadow = 5};
  painter.DrawLook(round, {track.x + KnobGap + way * turned, track.y + KnobGap, knob, knob});
}

bool Toggle::ReadAttribute(const Attribute& attribute) {
  if (attribute.landscape) return Button::ReadAttribute(attribute);
  if (attribute.name == "on") {
    on = attribute.Flag();
    turned = on ? 1 : 0;
    return true;
  }
  if (attribute.name == "on-fill") return onFill = attribute.AsColor(), true;
  if (attribute.name == "group") return group = attribute.value, true;
  return Button::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
