#include "platform/ui/InputField.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Utf.h"
#include "platform/ui/Attribute.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float LineHeight = 1.35f;
constexpr float BlinkSeconds = 0.55f;
constexpr float CaretWidth = 3;

bool IsHighHalf(char16_t unit) {
  return unit >= 0xD800 && unit < 0xDC00;
}
bool IsContinued(char byte) {
  return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

}  // namespace

InputField::InputField(const InputField& other)
    : Element(other),
      text(other.text),
      hint(other.hint),
      caret(other.caret),
      limit(other.limit),
      size(other.size),
      color(other.color),
      accent(other.accent) {}

void InputField::SetText(std::string_view newText) {
  text.clear();
  caret = 0;
  allSelected = false;
  Insert(newText, false);
}

void InputField::SetCharacterLimit(std::size_t newLimit) {
  limit = newLimit;
  SetText(std::string(text));
}

void InputField::Insert(std::string_view added, bool isTyped) {
  std::u16string before = ToUtf16(std::string_view(text).substr(0, caret));
  const std::u16string after = ToUtf16(std::string_view(text).substr(caret));
  const std::u16string units = ToUtf16(added);
  for (std::size_t i = 0; i < units.size();) {
    // A character of two units comes in whole or not at all.
    std::u16string taken = units.substr(i, IsHighHalf(units[i]) ? 2 : 1);
    i += taken.size();
    if (taken[0] < u' ' || taken[0] == 0x7F) continue;
    if (limit > 0 && before.size() + after.size() + taken.size() > limit) break;
    if (isTyped && validate) {
      for (char16_t& unit : taken) unit = validate(before + after, before.size(), unit);
      if (taken.find(u'\0') != std::u16string::npos) continue;
    }
    before += taken;
  }
  text = ToUtf8(before);
  caret = text.size();
  text += ToUtf8(after);
  sinceChange = 0;
}

void InputField::Erase(std::size_t begin, std::size_t end) {
  text.erase(begin, end - begin);
  caret = begin;
}

std::size_t InputField::Before(std::size_t byte) const {
  while (byte > 0 && IsContinued(text[--byte])) {
  }
  return byte;
}

std::size_t InputField::After(std::size_t byte) const {
  if (byte < text.size()) ++byte;
  while (byte < text.size() && IsContinued(text[byte])) ++byte;
  return byte;
}

void InputField::OnText(std::string_view typed) {
  if (allSelected) Erase(0, text.size());
  allSelected = false;
  Insert(typed, true);
  if (const auto action = onChange) action(text);
}

void InputField::OnComposition(const std::string& newComposed) {
  if (composed == newComposed) return;
  composed = newComposed;
  sinceChange = 0;
  // Like the text that it will become, it takes the place of what is selected.
  if (composed.empty() || !std::exchange(allSelected, false)) return;
  Erase(0, text.size());
  if (const auto action = onChange) action(text);
}

void InputField::OnFocusLost() {
  // Who goes on to a button has read it as a part of the text.
  if (!composed.empty()) OnText(std::exchange(composed, {}));
}

bool InputField::OnKey(EditKey key) {
  Canvas* canvas = GetCanvas();
  const std::string old = text;
  const bool hadAll = std::exchange(allSelected, false);
  sinceChange = 0;
  switch (key) {
    case EditKey::Backspace:
      hadAll ? Erase(0, text.size()) : Erase(Before(caret), caret);
      break;
    case EditKey::Delete:
      hadAll ? Erase(0, text.size()) : Erase(caret, After(caret));
      break;
    case EditKey::Left:
      caret = hadAll ? 0 : Before(caret);
      break;
    case EditKey::Right:
      caret = hadAll ? text.size() : After(caret);
      break;
    case EditKey::Home:
      caret = 0;
      break;
    case EditKey::End:
      caret = text.size();
      break;
    case EditKey::SelectAll:
      allSelected = !text.empty();
      break;
    case EditKey::Copy:
    case EditKey::Cut:
      if (hadAll && canvas && canvas->copyText) {
        canvas->copyText(text);
        if (key == EditKey::Cut) Erase(0, text.size());
      }
      allSelected = hadAll && key == EditKey::Copy;
      break;
    case EditKey::Paste:
      if (canvas && canvas->pasteText) {
        if (hadAll) Erase(0, text.size());
        Insert(canvas->pasteText(), true);
      }
      break;
    case EditKey::Enter:
      // Meant for what stood there before.
      if (!IsInputDelayOver()) return true;
      if (const auto action = onSubmit) return action(), true;
      return false;
    default:
      return false;
  }
  if (const auto action = onChange; action && text != old) action(text);
  return true;
}

void InputField::OnPointer(const PointerEvent& event) {
  if (event.phase != PointerEvent::Phase::Release || !event.isInside) return;
  allSelected = false;
  sinceChange = 0;
  caret = std::min(text.size(), ByteAt(LayOut(text), event.position.x - ContentArea().x + scrolled));
  if (Canvas* canvas = GetCanvas()) canvas->SetFocus(this);
}

bool InputField::HasFocus() const {
  const Canvas* canvas = GetCanvas();
  return canvas && canvas->HasFocus(*this);
}

void InputField::Update(float seconds) {
  sinceChange += seconds;
  if (!std::exchange(asksForText, false)) return;
  allSelected = !text.empty();
  GetCanvas()->SetFocus(this);
}

float InputField::ContentHeight(float /*width*/) const {
  return size * LineHeight;
}

const TextLayout& InputField::LayOut(const std::string& shown) const {
  const Canvas* canvas = GetCanvas();
  if (!canvas || !canvas->GetFont() || (shown == laidOut && !layout.lines.empty())) return layout;
  laidOut = shown;
  return layout =
             LayOutText(*canvas->GetFont(), PlainMarkup(shown), {.size = size, .lineSpacing = LineHeight});
}

void InputField::Paint(ElementPainter& painter) const {
  const bool focused = HasFocus();
  painter.DrawBackground(background, Area());
  if (focused) painter.DrawBox(Area(), accent, background.radius, std::max(2.0f, background.borderWidth));

  const Rect room = ContentArea();
  const bool isComposing = focused && !composed.empty();
  const bool showsHint = text.empty() && !hint.empty() && !isComposing;
  std::string shown = showsHint ? hint : text;
  std::size_t shownCaret = showsHint ? 0 : caret;
  if (isComposing) {
    shown.insert(shownCaret, composed);
    shownCaret += composed.size();
  }
  const TextLayout& lines = LayOut(shown);
  const float caretX = CaretX(lines, shownCaret);
  const float end = showsHint ? 0 : CaretX(lines, shown.size());
  // The text moves so far that the caret is seen.
  scrolled = std::max(std::min(scrolled, caretX), caretX - room.width + CaretWidth);
  scrolled = std::max(0.0f, std::min(scrolled, end - room.width + CaretWidth));

  const float top = room.Center().y + size * LineHeight / 2;
  painter.PushClip({room.x - CaretWidth, Area().y, room.width + 2 * CaretWidth, Area().height});
  if (isComposing) {
    const float start = CaretX(lines, shownCaret - composed.size());
    painter.DrawBox({room.x - scrolled + start, top - size * 1.25f, caretX - start, 2}, accent, 0);
  }
  if (allSelected && focused) {
    Color marked = accent;
    marked.a *= 0.35f;
    painter.DrawBox({room.x - scrolled, top - size * LineHeight, lines.width, size * LineHeight}, marked, 4);
  }
  Color ink = color;
  if (showsHint) ink.a *= 0.4f;
  painter.DrawText(lines, PlainMarkup(shown), {room.x - scrolled, top}, ink);
  if (focused && std::fmod(sinceChange, 2 * BlinkSeconds) < BlinkSeconds) {
    painter.DrawBox({room.x - scrolled + caretX - 1, top - size * 1.2f, CaretWidth, size * 1.05f}, accent, 1);
  }
  painter.PopClip();
}

bool InputField::ReadAttribute(const Attribute& attribute) {
  if (attribute.landscape) return Element::ReadAttribute(attribute);
  if (attribute.name == "text") return SetText(attribute.value), true;
  if (attribute.name == "hint") return hint = attribute.value, true;
  if (attribute.name == "size") return size = attribute.Number(), true;
  if (attribute.name == "limit")
    return SetCharacterLimit(static_cast<std::size_t>(std::max(0.0f, attribute.Number()))), true;
  if (attribute.name == "color") return color = attribute.AsColor(), true;
  if (attribute.name == "accent") return accent = attribute.AsColor(), true;
  return Element::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
