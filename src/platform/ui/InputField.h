#pragma once

#include "platform/text/TextLayout.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// A field in which the player types a single line of text.
class InputField : public Element {
 public:
  InputField() = default;

  /// Replaces the text. If it's longer than the limit, the end is cut off.
  void SetText(std::string_view newText);
  const std::string& GetText() const { return text; }
  /// Sets the maximum length of the text in UTF-16 code units; 0 for no limit.
  void SetCharacterLimit(std::size_t newLimit);
  /// Focuses the field and selects all of its text as soon as it's shown.
  void RequestFocus() { requestsFocus = true; }

  /// Called for every UTF-16 code unit that is typed or pasted, with the current text and the position of the
  /// new unit. Returns the code unit to insert, or 0 to reject it.
  std::function<char16_t(const std::u16string& text, std::size_t position, char16_t unit)> validate;
  std::function<void(const std::string& text)> onChange;
  /// Called when Enter is pressed.
  std::function<void()> onSubmit;

  float ContentWidth(float availableWidth) const override { return availableWidth; }
  float ContentHeight(float width) const override;
  void Paint(ElementPainter& painter) const override;
  void Update(float seconds) override;
  bool AcceptsPointer() const override { return true; }
  bool IsControl() const override { return true; }
  bool AcceptsText() const override { return true; }
  void OnPointer(const PointerEvent& event) override;
  void OnText(std::string_view typedText) override;
  void OnComposition(const std::string& newComposition) override;
  void OnFocusLost() override;
  bool OnKey(EditKey key) override;
  bool ReadTypeSpecificAttribute(const Attribute& attribute) override;

 protected:
  InputField(const InputField& other);
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::shared_ptr<Element>(new InputField(*this));
  }

 private:
  /// The text on the screen: the entered text including the composition, or the hint.
  struct DisplayedText {
    std::string text;
    std::size_t caret = 0;
    bool isHint = false;
    /// Number of bytes in front of the caret that are still being composed.
    std::size_t composedBytes = 0;
  };

  bool HasFocus() const;
  void NotifyChange();

  /// Inserts text at the caret. `isUserInput`: whether to call `validate`.
  void Insert(std::string_view newText, bool isUserInput);
  std::u16string FilterCharacter(std::u16string character, const std::u16string& before,
                                 const std::u16string& after) const;
  void EraseBytes(std::size_t begin, std::size_t end);
  void EraseAll() { EraseBytes(0, text.size()); }
  std::size_t PreviousCharacterOffset(std::size_t byteOffset) const;
  std::size_t NextCharacterOffset(std::size_t byteOffset) const;
  bool HandleKeyWhenNothingSelected(EditKey key);
  bool HandleKeyWhenAllSelected(EditKey key);
  bool CopyAll() const;
  void Paste(bool replaceAll);
  bool HandleEnterKey();

  DisplayedText GetDisplayedText() const;
  const TextLayout& LayOut(const std::string& displayedText) const;
  float ScrollOffsetForCaret(float caretX, float textEndX, float visibleWidth) const;
  void PaintText(ElementPainter& painter, const Rect& content, bool hasFocus) const;

  // Offsets are horizontal distances from `textOrigin`, the upper left corner of the text.

  void PaintUnderline(ElementPainter& painter, Vec2 textOrigin, float beginOffset, float endOffset) const;
  void PaintSelection(ElementPainter& painter, Vec2 textOrigin, float width) const;
  void PaintCaret(ElementPainter& painter, Vec2 textOrigin, float caretOffset) const;

  std::string text;
  std::string hint;
  /// The text that the input method (IME) is still composing. It's displayed at the caret.
  std::string composition;
  std::size_t caret = 0;
  bool isAllSelected = false;
  bool requestsFocus = false;
  std::size_t limit = 0;
  float fontSize = 32;
  Color color{1, 1, 1, 1};
  /// The color of the caret, the selection and the border.
  Color accent{1, 1, 1, 1};
  /// Time since the text or the caret last changed. Determines whether the blinking caret is visible.
  float caretBlinkSeconds = 0;
  /// Distance by which the text is scrolled to the left, if it's wider than the field. Updated when the field
  /// is drawn.
  mutable float scrollOffset = 0;
  mutable TextLayout layout;
  mutable std::string layoutText;
};

}  // namespace Plotvane::Ui
