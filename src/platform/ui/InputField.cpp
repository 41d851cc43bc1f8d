#include "platform/ui/InputField.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "base/Utf.h"
#include "platform/text/Utf8Characters.h"
#include "platform/ui/Attribute.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float LineHeight = 1.35f;  ///< as a multiple of the font size
constexpr float BlinkSeconds = 0.55f;
constexpr float MinFocusBorderWidth = 2;
constexpr float CaretWidth = 3;
/// How far the caret overlaps the previous character.
constexpr float CaretOverlap = 1;
constexpr float UnderlineHeight = 2;
constexpr float CaretRadius = 1, SelectionRadius = 4;
constexpr float SelectionOpacity = 0.35f, HintOpacity = 0.4f;
// Positions and size of the underline and the caret, relative to the font size. Offsets are measured from the
// top of the line.
constexpr float UnderlineOffset = 1.25f;
constexpr float CaretBottomOffset = 1.2f, CaretHeight = 1.05f;

/// Splits a text into its characters, encoded as UTF-16. Surrogate pairs stay together.
std::vector<std::u16string> SplitCharacters(std::string_view text) {
  std::vector<std::u16string> characters;
  for (const char32_t character : ToUtf32(text))
    characters.push_back(ToUtf16(ToUtf8(std::u32string_view(&character, 1))));
  return characters;
}

bool IsControlCharacter(char16_t unit) {
  return unit < u' ' || unit == 0x7F;
}

Color WithOpacity(Color color, float opacity) {
  color.a *= opacity;
  return color;
}

}  // namespace

// Copies the text and the settings, but not the handlers, the selection or the text that an input method is
// still composing.
InputField::InputField(const InputField& other)
    : Element(other),
      text(other.text),
      hint(other.hint),
      caret(other.caret),
      limit(other.limit),
      fontSize(other.fontSize),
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

// Inserts text at the caret, up to the maximum length. If the player typed or pasted the text,
// `FilterCharacter` can replace or reject its characters.
void InputField::Insert(std::string_view newText, bool isUserInput) {
  std::u16string before = ToUtf16(std::string_view(text).substr(0, caret));
  const std::u16string after = ToUtf16(std::string_view(text).substr(caret));
  for (const std::u16string& character : SplitCharacters(newText)) {
    if (IsControlCharacter(character[0])) continue;
    const bool exceedsLimit = limit > 0 && before.size() + after.size() + character.size() > limit;
    if (exceedsLimit) break;
    before += isUserInput ? FilterCharacter(character, before, after) : character;
  }
  text = ToUtf8(before);
  caret = text.size();
  text += ToUtf8(after);
  caretBlinkSeconds = 0;
}

// Passes a character to `validate`. Returns the character to insert between `before` and `after`, or an empty
// string if `validate` rejects it.
std::u16string InputField::FilterCharacter(std::u16string character, const std::u16string& before,
                                           const std::u16string& after) const {
  if (!validate) return character;
  for (char16_t& unit : character) unit = validate(before + after, before.size(), unit);
  const bool isRejected = character.find(u'\0') != std::u16string::npos;
  return isRejected ? std::u16string() : character;
}

void InputField::EraseBytes(std::size_t begin, std::size_t end) {
  text.erase(begin, end - begin);
  caret = begin;
}

std::size_t InputField::PreviousCharacterOffset(std::size_t byteOffset) const {
  return byteOffset > 0 ? CharacterStart(text, byteOffset - 1) : 0;
}

std::size_t InputField::NextCharacterOffset(std::size_t byteOffset) const {
  return byteOffset < text.size() ? NextCharacterStart(text, byteOffset) : text.size();
}

void InputField::NotifyChange() {
  const auto handler = onChange;  // a copy, as the handler may remove the field
  if (handler) handler(text);
}

// --- Handling input

void InputField::OnText(std::string_view typedText) {
  if (isAllSelected) EraseAll();
  isAllSelected = false;
  Insert(typedText, /*isUserInput=*/true);
  NotifyChange();
}

void InputField::OnComposition(const std::string& newComposition) {
  if (composition == newComposition) return;
  composition = newComposition;
  caretBlinkSeconds = 0;
  // Like typed text, a composition replaces the selection.
  if (composition.empty() || !isAllSelected) return;
  isAllSelected = false;
  EraseAll();
  NotifyChange();
}

void InputField::OnFocusLost() {
  if (composition.empty()) return;
  // Insert the text that is still being composed, as the player already sees it in the field.
  const std::string composed = std::exchange(composition, {});
  OnText(composed);
}

bool InputField::OnKey(EditKey key) {
  caretBlinkSeconds = 0;
  if (key == EditKey::SelectAll) {
    isAllSelected = !text.empty();
    return true;
  }
  if (key == EditKey::Copy) {
    if (isAllSelected) CopyAll();
    return true;
  }
  // All other keys clear the selection, even those that only move the caret.
  const bool wasAllSelected = std::exchange(isAllSelected, false);
  if (key == EditKey::Enter) return HandleEnterKey();
  const std::string previousText = text;
  const bool isHandled = wasAllSelected ? HandleKeyWhenAllSelected(key) : HandleKeyWhenNothingSelected(key);
  if (text != previousText) NotifyChange();
  return isHandled;
}

// Handles an editing key that was pressed while nothing was selected. Returns false for other keys.
bool InputField::HandleKeyWhenNothingSelected(EditKey key) {
  switch (key) {
    case EditKey::Backspace:
      EraseBytes(PreviousCharacterOffset(caret), caret);
      return true;
    case EditKey::Delete:
      EraseBytes(caret, NextCharacterOffset(caret));
      return true;
    case EditKey::Left:
      caret = PreviousCharacterOffset(caret);
      return true;
    case EditKey::Right:
      caret = NextCharacterOffset(caret);
      return true;
    case EditKey::Home:
      caret = 0;
      return true;
    case EditKey::End:
      caret = text.size();
      return true;
    case EditKey::Cut:
      return true;  // There is nothing to cut.
    case EditKey::Paste:
      Paste(/*replaceAll=*/false);
      return true;
    default:
      return false;
  }
}

// Handles an editing key that was pressed while the whole text was selected. The caller has already cleared
// the selection. Returns false for other keys.
bool InputField::HandleKeyWhenAllSelected(EditKey key) {
  switch (key) {
    case EditKey::Backspace:
    case EditKey::Delete:
      EraseAll();
      return true;
    case EditKey::Left:
    case EditKey::Home:
      caret = 0;
      return true;
    case EditKey::Right:
    case EditKey::End:
      caret = text.size();
      return true;
    case EditKey::Cut:
      if (CopyAll()) EraseAll();
      return true;
    case EditKey::Paste:
      Paste(/*replaceAll=*/true);
      return true;
    default:
      return false;
  }
}

// Copies the whole text to the clipboard. Returns false if there is no clipboard.
bool InputField::CopyAll() const {
  const Canvas* const canvas = GetCanvas();
  if (!canvas || !canvas->copyText) return false;
  canvas->copyText(text);
  return true;
}

// Inserts the text from the clipboard. `replaceAll`: whether it replaces the whole text.
void InputField::Paste(bool replaceAll) {
  const Canvas* const canvas = GetCanvas();
  if (!canvas || !canvas->pasteText) return;
  if (replaceAll) EraseAll();
  Insert(canvas->pasteText(), /*isUserInput=*/true);
}

bool InputField::HandleEnterKey() {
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
  caretBlinkSeconds = 0;
  const float textX = event.position.x - ContentArea().x + scrollOffset;
  caret = std::min(text.size(), FindCaretByteOffset(LayOut(text), textX));
  if (Canvas* canvas = GetCanvas()) canvas->SetFocus(this);
}

bool InputField::HasFocus() const {
  const Canvas* canvas = GetCanvas();
  return canvas && canvas->HasFocus(*this);
}

void InputField::Update(float seconds) {
  caretBlinkSeconds += seconds;
  if (!requestsFocus) return;
  requestsFocus = false;
  isAllSelected = !text.empty();
  GetCanvas()->SetFocus(this);
}

// --- Drawing the field

float InputField::ContentHeight(float /*width*/) const {
  return fontSize * LineHeight;
}

const TextLayout& InputField::LayOut(const std::string& displayedText) const {
  const Canvas* canvas = GetCanvas();
  const bool isUpToDate = displayedText == layoutText && !layout.lines.empty();
  if (!canvas || !canvas->GetFont() || isUpToDate) return layout;
  layoutText = displayedText;
  layout = LayOutText(*canvas->GetFont(), MakeUnstyledText(displayedText),
                      {.size = fontSize, .lineSpacing = LineHeight});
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

// Returns a scroll offset at which the caret is visible, as close as possible to the current offset.
float InputField::ScrollOffsetForCaret(float caretX, float textEndX, float visibleWidth) const {
  const float offset = std::max(std::min(scrollOffset, caretX), caretX - visibleWidth + CaretWidth);
  // Scroll back if there would be a gap after the end of the text.
  return std::max(0.0f, std::min(offset, textEndX - visibleWidth + CaretWidth));
}

void InputField::Paint(ElementPainter& painter) const {
  const bool hasFocus = HasFocus();
  painter.DrawBackground(background, Bounds());
  if (hasFocus) {
    const float borderWidth = std::max(MinFocusBorderWidth, background.borderWidth);
    painter.DrawBoxOutline(Bounds(), accent, background.radius, borderWidth);
  }
  const Rect content = ContentArea();
  // Leave space for the caret at both ends of the text.
  painter.PushClip({content.x - CaretWidth, Bounds().y, content.width + 2 * CaretWidth, Bounds().height});
  PaintText(painter, content, hasFocus);
  painter.PopClip();
}

// Draws the text, or the hint if there is no text, with the selection and the caret. Also updates the scroll
// offset, so that the caret is visible in a text that is wider than the field.
void InputField::PaintText(ElementPainter& painter, const Rect& content, bool hasFocus) const {
  const DisplayedText displayed = GetDisplayedText();
  const TextLayout& textLayout = LayOut(displayed.text);
  const float caretX = CaretX(textLayout, displayed.caret);
  if (displayed.isHint) {
    scrollOffset = 0;
  } else {
    const float textEndX = CaretX(textLayout, displayed.text.size());
    scrollOffset = ScrollOffsetForCaret(caretX, textEndX, content.width);
  }

  const Vec2 textOrigin{content.x - scrollOffset, content.Center().y + fontSize * LineHeight / 2};
  if (displayed.composedBytes > 0) {
    // Underline the text that an input method (IME) is still composing.
    const float compositionX = CaretX(textLayout, displayed.caret - displayed.composedBytes);
    PaintUnderline(painter, textOrigin, compositionX, caretX);
  }
  if (hasFocus && isAllSelected) PaintSelection(painter, textOrigin, textLayout.width);
  const Color textColor = displayed.isHint ? WithOpacity(color, HintOpacity) : color;
  painter.DrawText(textLayout, MakeUnstyledText(displayed.text), textOrigin, textColor);
  const bool isCaretVisible = std::fmod(caretBlinkSeconds, 2 * BlinkSeconds) < BlinkSeconds;
  if (hasFocus && isCaretVisible) PaintCaret(painter, textOrigin, caretX);
}

void InputField::PaintUnderline(ElementPainter& painter, Vec2 textOrigin, float beginOffset,
                                float endOffset) const {
  const float y = textOrigin.y - fontSize * UnderlineOffset;
  painter.FillBox({textOrigin.x + beginOffset, y, endOffset - beginOffset, UnderlineHeight}, accent);
}

void InputField::PaintSelection(ElementPainter& painter, Vec2 textOrigin, float width) const {
  const float height = fontSize * LineHeight;
  const Color selectionColor = WithOpacity(accent, SelectionOpacity);
  painter.FillBox({textOrigin.x, textOrigin.y - height, width, height}, selectionColor, SelectionRadius);
}

void InputField::PaintCaret(ElementPainter& painter, Vec2 textOrigin, float caretOffset) const {
  const float x = textOrigin.x + caretOffset - CaretOverlap;
  const float bottom = textOrigin.y - fontSize * CaretBottomOffset;
  painter.FillBox({x, bottom, CaretWidth, fontSize * CaretHeight}, accent, CaretRadius);
}

// Applies an attribute that is specific to text fields. Returns false for other attributes.
bool InputField::ReadTypeSpecificAttribute(const Attribute& attribute) {
  const std::string_view key = attribute.name;
  if (key == "text") {
    SetText(attribute.value);
    return true;
  }
  if (key == "limit") {
    SetCharacterLimit(static_cast<std::size_t>(std::max(0.0f, attribute.AsNumber())));
    return true;
  }
  if (key == "hint") return Assign(hint, attribute.value);
  if (key == "size") return Assign(fontSize, attribute.AsNumber());
  if (key == "color") return Assign(color, attribute.AsColor());
  if (key == "accent") return Assign(accent, attribute.AsColor());
  return false;
}

}  // namespace Plotvane::Ui
