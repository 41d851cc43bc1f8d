#pragma once

#include "platform/text/TextLayout.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// One line of text that the player writes.
class InputField : public Element {
 public:
  /// Cut to the limit.
  void SetText(std::string_view newText);
  const std::string& GetText() const { return text; }
  /// In 16-bit units; 0 = none.
  void SetCharacterLimit(std::size_t limit);
  /// Gives the field the focus when it's shown. The first letter then replaces the text.
  void FocusWhenShown() { asksForText = true; }

  /// Asked for every 16-bit unit that is typed, with the text so far and the place; gives back the unit to
  /// take, or 0 to drop it.
  std::function<char16_t(const std::u16string& text, std::size_t position, char16_t unit)> validate;
  std::function<void(const std::string&)> onChange;
  /// The Enter key.
  std::function<void()> onSubmit;

  float ContentWidth(float room) const override { return room; }
  float ContentHeight(float width) const override;
  void Paint(ElementPainter& painter) const override;
  void Update(float seconds) override;
  bool AcceptsPointer() const override { return true; }
  bool IsControl() const override { return true; }
  bool AcceptsText() const override { return true; }
  void OnPointer(const PointerEvent& event) override;
  void OnText(std::string_view typed) override;
  void OnComposition(const std::string& text) override;
  void OnFocusLost() override;
  bool OnKey(EditKey key) override;
  bool ReadAttribute(const Attribute& attribute) override;

  InputField() = default;

 protected:
  InputField(const InputField& other);
  std::shared_ptr<Element> NewCopy() const override {
    return std::shared_ptr<Element>(new InputField(*this));
  }

 private:
  const TextLayout& LayOut(const std::string& shown) const;
  bool HasFocus() const;
  void Insert(std::string_view added, bool isTyped);
  void Erase(std::size_t begin, std::size_t end);
  std::size_t Before(std::size_t byte) const;
  std::size_t After(std::size_t byte) const;

  std::string text;
  std::string hint;
  /// Stands at the caret, but is no part of the text yet.
  std::string composed;
  std::size_t caret = 0;  ///< byte in front of which the next letter goes
  bool allSelected = false;
  bool asksForText = false;
  std::size_t limit = 0;
  float size = 32;
  Color color{1, 1, 1, 1};
  Color accent{1, 1, 1, 1};
  float sinceChange = 0;  ///< the caret shows at once and then blinks
  mutable float scrolled = 0;
  mutable std::string laidOut;
  mutable TextLayout layout;  ///< of `laidOut`
};

}  // namespace Plotvane::Ui
