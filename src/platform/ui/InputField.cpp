#include "platform/ui/InputField.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Utf.h"
#include "platform/text/Utf8Characters.h"
#include "platform/ui/Attribute.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float LineHeight = 1.35f;  ///< as a multiple of the font size
constexpr float BlinkSeconds = 0.55f;
constexpr float CaretWidth = 3;
constexpr float SelectionOpacity = 0.35f, HintOpacity = 0.4f;
// Positions and size of the underline and the caret, relative to the font size. Offsets are measured from the
// top of the line.
constexpr float UnderlineOffset = 1.25f;
constexpr float CaretBottomOffset = 1.2f, CaretHeight = 1.05f;

bool IsHighSurrogate(char16_t unit) {
  return unit >= 0xD800 && unit < 0xDC00;
}
bool IsControlCharacter(char16_t unit) {
  return unit < u' ' || unit == 0x7F;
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

// --- Editing the text

void InputField::SetText(std::string_view newText) {
  text.clear();
  caret = 0;
  isAllSelected = false;
  Insert(newText, /*isUserInput=*/false);
}

void InputField::SetCharacterLimit(std::size_t newLimit) {
  limit = newLimit;
  SetText(std::string(text));
}

// Inserts the characters one by one, and skips those that `validate` rejects and those beyond the limit.
void InputField::Insert(std::string_view added, bool isUserInput) {
  std::u16string before = ToUtf16(std::string_view(text).substr(0, caret));
  const std::u16string after = ToUtf16(std::string_view(text).substr(caret));
  const std::u16string newUnits = ToUtf16(added);
  for (std::size_t i = 0; i < newUnits.size();) {
    // Some characters consist of two code units (a surrogate pair), which mustn't be separated.
    std::u16string character = newUnits.substr(i, IsHighSurrogate(newUnits[i]) ? 2 : 1);
    i += character.size();
    if (IsControlCharacter(character[0])) continue;
    if (limit > 0 && before.size() + after.size() + character.size() > limit) break;
    if (isUserInput && validate) {
      for (char16_t& unit : character) unit = validate(before + after, before.size(), unit);
      const bool isRejected = character.find(u'\0') != std::u16string::npos;
      if (isRejected) continue;
    }
    before += character;
  }
  text = ToUtf8(before);
  caret = text.size();
  text += ToUtf8(after);
  secondsSinceChange = 0;
}

void InputField::Erase(std::size_t begin, std::size_t end) {
  text.erase(begin, end - begin);
  caret = begin;
}

std::size_t InputField::PreviousCharacter(std::size_t position) const {
  return position > 0 ? CharacterStart(text, position - 1) : 0;
}

std::size_t InputField::NextCharacter(std::size_t position) const {
  if (position < text.size()) ++position;
  while (position < text.size() && IsContinuationByte(text[position])) ++position;
  return position;
}

void InputField::NotifyChange() {
  const auto handler = onChange;  // a copy, as the handler may remove the field
  if (handler) handler(text);
}

// --- Handling input

void InputField::OnText(std::string_view typed) {
  if (isAllSelected) EraseAll();
  isAllSelected = false;
  Insert(typed, /*isUserInput=*/true);
  NotifyChange();
}

void InputField::OnComposition(const std::string& newComposition) {
  if (composition == newComposition) return;
  composition = newComposition;
  secondsSinceChange = 0;
  // Like typed text, a composition replaces the selection.
  if (composition.empty() || !isAllSelected) return;
  isAllSelected = false;
  EraseAll();
  NotifyChange();
}

void InputField::OnFocusLost() {
  // Insert the text that is still being composed, as the player already sees it in the field.
  if (!composition.empty()) OnText(std::exchange(composition, {}));
}

bool InputField::OnKey(EditKey key) {
  const bool wasAllSelected = std::exchange(isAllSelected, false);
  secondsSinceChange = 0;
  if (key == EditKey::Enter) return Submit();
  const std::string previousText = text;
  if (!HandleEditKey(key, wasAllSelected)) return false;
  if (text != previousText) NotifyChange();
  return true;
}

bool InputField::HandleEditKey(EditKey key, bool wasAllSelected) {
  const Canvas* const canvas = GetCanvas();
  switch (key) {
    case EditKey::Backspace:
      wasAllSelected ? EraseAll() : Erase(PreviousCharacter(caret), caret);
      return true;
    case EditKey::Delete:
      wasAllSelected ? EraseAll() : Erase(caret, NextCharacter(caret));
      return true;
    case EditKey::Left:
      caret = wasAllSelected ? 0 : PreviousCharacter(caret);
      return true;
    case EditKey::Right:
      caret = wasAllSelected ? text.size() : NextCharacter(caret);
      return true;
    case EditKey::Home:
      caret = 0;
      return true;
    case EditKey::End:
      caret = text.size();
      return true;
    case EditKey::SelectAll:
      isAllSelected = !text.empty();
      return true;
    case EditKey::Copy:
      if (wasAllSelected && canvas && canvas->copyText) canvas->copyText(text);
      isAllSelected = wasAllSelected;
      return true;
    case EditKey::Cut:
      if (!wasAllSelected || !canvas || !canvas->copyText) return true;
      canvas->copyText(text);
      EraseAll();
      return true;
    case EditKey::Paste:
      if (!canvas || !canvas->pasteText) return true;
      if (wasAllSelected) EraseAll();
      Insert(canvas->pasteText(), /*isUserInput=*/true);
      return true;
    default:
      return false;
  }
}

bool InputField::Submit() {
  // Ignore the key: it was probably meant for the previous screen.
  if (!IsInputDelayOver()) return true;
  const auto handler = onSubmit;  // a copy, as the handler may remove the field
  if (!handler) return false;
  handler();
  return true;
}

void InputField::OnPointer(const PointerEvent& event) {
  if (event.phase != PointerEvent::Phase::Release || !event.isInside) return;
  isAllSelected = false;
  secondsSinceChange = 0;
  const float textX = event.position.x - ContentArea().x + scrollOffset;
  caret = std::min(text.size(), FindCaretByte(LayOut(text), textX));
  if (Canvas* canvas = GetCanvas()) canvas->SetFocus(this);
}

bool InputField::HasFocus() const {
  const Canvas* canvas = GetCanvas();
  return canvas && canvas->HasFocus(*this);
}

void InputField::Update(float seconds) {
  secondsSinceChange += seconds;
  if (!requestsFocus) return;
  requestsFocus = false;
  isAllSelected = !text.empty();
  GetCanvas()->SetFocus(this);
}

// --- Drawing the field

float InputField::ContentHeight(float /*width*/) const {
  return size * LineHeight;
}

const TextLayout& InputField::LayOut(const std::string& displayed) const {
  const Canvas* canvas = GetCanvas();
  const bool isUpToDate = displayed == layoutText && !layout.lines.empty();
  if (!canvas || !canvas->GetFont() || isUpToDate) return layout;
  layoutText = displayed;
  layout =
      LayOutText(*canvas->GetFont(), MakeUnstyledText(displayed), {.size = size, .lineSpacing = LineHeight});
  return layout;
}

InputField::DisplayedText InputField::GetDisplayedText() const {
  const bool isComposing = HasFocus() && !composition.empty();
  if (text.empty() && !hint.empty() && !isComposing) return {.text = hint, .isHint = true};
  DisplayedText displayed{.text = text, .caret = caret};
  if (isComposing) {
    displayed.text.insert(caret, composition);
    displayed.caret += composition.size();
    displayed.composedBytes = composition.size();
  }
  return displayed;
}

void InputField::ScrollToCaret(float caretX, float textEndX, float visibleWidth) const {
  scrollOffset = std::max(std::min(scrollOffset, caretX), caretX - visibleWidth + CaretWidth);
  // Scroll back if there would be a gap after the end of the text.
  scrollOffset = std::max(0.0f, std::min(scrollOffset, textEndX - visibleWidth + CaretWidth));
}

// Draws the border, the text or the hint, the selection and the caret.
void InputField::Paint(ElementPainter& painter) const {
  const bool hasFocus = HasFocus();
  painter.DrawBackground(background, Area());
  if (hasFocus) painter.DrawBox(Area(), accent, background.radius, std::max(2.0f, background.borderWidth));

  const Rect content = ContentArea();
  const DisplayedText displayed = GetDisplayedText();
  const TextLayout& textLayout = LayOut(displayed.text);
  const float caretX = CaretX(textLayout, displayed.caret);
  const float textEndX = displayed.isHint ? 0 : CaretX(textLayout, displayed.text.size());
  ScrollToCaret(caretX, textEndX, content.width);

  const float left = content.x - scrollOffset;
  const float top = content.Center().y + size * LineHeight / 2;
  painter.PushClip({content.x - CaretWidth, Area().y, content.width + 2 * CaretWidth, Area().height});
  if (displayed.composedBytes > 0) {
    const float compositionX = CaretX(textLayout, displayed.caret - displayed.composedBytes);
    painter.DrawBox({left + compositionX, top - size * UnderlineOffset, caretX - compositionX, 2}, accent);
  }
  if (isAllSelected && hasFocus) {
    Color selectionColor = accent;
    selectionColor.a *= SelectionOpacity;
    painter.DrawBox({left, top - size * LineHeight, textLayout.width, size * LineHeight}, selectionColor, 4);
  }
  Color textColor = color;
  if (displayed.isHint) textColor.a *= HintOpacity;
  painter.DrawText(textLayout, MakeUnstyledText(displayed.text), {left, top}, textColor);
  const bool isCaretVisible = std::fmod(secondsSinceChange, 2 * BlinkSeconds) < BlinkSeconds;
  if (hasFocus && isCaretVisible)
    painter.DrawBox({left + caretX - 1, top - size * CaretBottomOffset, CaretWidth, size * CaretHeight},
                    accent, 1);
  painter.PopClip();
}

bool InputField::ReadAttribute(const Attribute& attribute) {
  // Only sizes and positions can differ in landscape. `Element` reads them.
  if (attribute.landscape) return Element::ReadAttribute(attribute);
  const std::string_view key = attribute.name;
  if (key == "text") {
    SetText(attribute.value);
    return true;
  }
  if (key == "limit") {
    SetCharacterLimit(static_cast<std::size_t>(std::max(0.0f, attribute.Number())));
    return true;
  }
  if (key == "hint") return Assign(hint, attribute.value);
  if (key == "size") return Assign(size, attribute.Number());
  if (key == "color") return Assign(color, attribute.AsColor());
  if (key == "accent") return Assign(accent, attribute.AsColor());
  return Element::ReadAttribute(attribute);
}

}  // namespace Plotvane::Ui
