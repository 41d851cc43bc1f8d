#pragma once

#include "platform/text/TextLayout.h"
#include "platform/ui/Element.h"

namespace Plotvane::Ui {

/// A text with markup, broken into lines at the width that it gets. Texts that differ only in colours and
/// emphasis share their layout, so that a text can type itself out without moving a word.
class Text : public Element {
 public:
  void SetText(std::string_view text);
  const std::string& GetText() const { return text; }

  void SetFontSize(float size);
  /// With best fit, the size that the last layout found.
  float FontSize() const { return bestFit ? fittedSize : size; }

  /// With best fit, the text gets the largest size from `MinFontSize` to `MaxFontSize` at which it fits into
  /// the element. A line that may not break and is too long even then ends with "…".
  void SetBestFit(bool enabled);
  float MinFontSize() const { return smallestSize; }
  float MaxFontSize() const { return largestSize; }

  /// Width of the widest line at the present size when only line feeds break.
  float PreferredWidth() const;
  /// Of one character at the present size, without emphasis.
  float Advance(char32_t character) const;

  Color color{1, 1, 1, 1};

  float ContentWidth(float room) const override;
  float ContentHeight(float width) const override;
  void Arrange(const Rect& area) override;
  void Paint(ElementPainter& painter) const override;
  bool ReadAttribute(const Attribute& attribute) override;

 protected:
  std::shared_ptr<Element> NewCopy() const override { return std::make_shared<Text>(*this); }

 private:
  void Forget();
  const Font* GetFont() const;
  /// The lines for a width, aligned to the left.
  const TextLayout& LayOut(float width, float fontSize) const;
  void Shorten(const Font& font, float room);

  std::string text;
  MarkedText marked = PlainMarkup("");
  float size = 32;
  bool bestFit = false;
  float fittedSize = 32, smallestSize = 16, largestSize = 40;
  float lineSpacing = 1.35f;
  bool bold = false;
  bool wraps = true;
  bool readsMarkup = true;
  TextAlign align = TextAlign::Left;
  Alignment placeInside = Alignment::Start;

  mutable TextLayout layout;
  mutable float layoutRoom = -1;  ///< the width that `layout` was made for; below 0: none
  mutable float layoutSize = 0;
};

}  // namespace Plotvane::Ui
