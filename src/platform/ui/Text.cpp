#include "platform/ui/Text.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Utf.h"
#include "platform/ui/Attribute.h"
#include "platform/ui/Canvas.h"
#include "platform/ui/ElementPainter.h"

namespace Plotvane::Ui {

namespace {

constexpr float RoundingTolerance = 0.01f;
constexpr float Unlimited = std::numeric_limits<float>::infinity();

bool HasFontSizes(const MarkedText& text) {
  return std::ranges::any_of(text.spans, [](const MarkupSpan& span) { return span.size.has_value(); });
}

}  // namespace

void Text::SetText(std::string_view newText) {
  if (text == newText) return;
  text = newText;
  MarkedText newMarkedText = parsesMarkup ? ParseMarkup(text) : MakeUnstyledText(text);
  const bool hasSameLayout =
      newMarkedText.plain == markedText.plain && !HasFontSizes(newMarkedText) && !HasFontSizes(markedText);
  markedText = std::move(newMarkedText);
  if (!hasSameLayout) DiscardLayout();
}

void Text::DiscardLayout() {
  maxReusableWidth.reset();
  InvalidateLayout();
}

void Text::SetFontSize(float newSize) {
  if (fontSize == newSize) return;
  fontSize = newSize;
  if (!bestFit) DiscardLayout();
}

void Text::SetBestFitEnabled(bool enabled) {
  if (bestFit == enabled) return;
  bestFit = enabled;
  DiscardLayout();
}

const Font* Text::GetFont() const {
  const Canvas* canvas = GetCanvas();
  return canvas ? canvas->GetFont().get() : nullptr;
}

float Text::PreferredWidth() const {
  const Font* font = GetFont();
  return font ? MeasureTextWidth(*font, markedText, FontSize()) : 0;
}

float Text::Advance(char32_t character) const {
  const Font* font = GetFont();
  return font ? font->Advance(character, FontSize()) : 0;
}

// Breaks the text into lines and computes the positions of its letters. This is expensive, and this function
// is called several times per frame with slightly different widths. The last layout is therefore reused if
// the result would be the same.
const TextLayout& Text::LayOut(float width, float requestedFontSize) const {
  const float maxWidth = wraps ? std::max(width, 1.0f) : Unlimited;
  if (CanReuseLayout(maxWidth, requestedFontSize)) return layout;
  const Font* font = GetFont();
  if (!font) {
    layout = {};
    return layout;
  }
  TextStyle style{.size = requestedFontSize, .lineSpacing = lineSpacing, .balanced = true};
  if (maxWidth != Unlimited) style.maxWidth = maxWidth;
  layout = LayOutText(*font, markedText, style);
  layoutFontSize = requestedFontSize;

  // If no line was wrapped, the layout would be the same at any larger width.
  const auto paragraphCount = 1 + std::ranges::count(markedText.plain, '\n');
  const bool hasWrappedLines = std::ssize(layout.lines) > paragraphCount;
  maxReusableWidth = hasWrappedLines ? maxWidth : Unlimited;
  return layout;
}

// Returns whether the cached layout also applies to this width and font size.
bool Text::CanReuseLayout(float maxWidth, float requestedFontSize) const {
  if (!maxReusableWidth || layoutFontSize != requestedFontSize) return false;
  // A narrower width gives the same lines, as long as the widest line still fits.
  return maxWidth <= *maxReusableWidth && maxWidth >= layout.width - RoundingTolerance;
}

float Text::ContentWidth(float availableWidth) const {
  const float width = std::ceil(LayOut(availableWidth, bestFit ? maxFontSize : fontSize).width);
  return bestFit ? std::min(width, availableWidth) : width;
}

float Text::ContentHeight(float width) const {
  return LayOut(width, bestFit ? maxFontSize : fontSize).height;
}

void Text::Arrange(const Rect& newBounds) {
  Element::Arrange(newBounds);
  const Rect content = ContentArea();
  const Font* font = GetFont();
  if (bestFit && font) {
    LayOutWithBestFit(*font, content);
  } else {
    LayOut(content.width, FontSize());
  }
  AlignText(layout, align, content.width);
}

// Chooses the largest font size at which the text fits. Truncates a line that is too long even at the minimum
// size.
void Text::LayOutWithBestFit(const Font& font, const Rect& content) {
  const TextStyle style{.lineSpacing = lineSpacing, .maxWidth = wraps ? content.width : 0};
  fittedFontSize =
      BestFitSize(font, markedText, style, content.width, content.height, minFontSize, maxFontSize);
  LayOut(content.width, fittedFontSize);
  const bool isTooLong = !wraps && layout.width > content.width + RoundingTolerance;
  if (isTooLong) TruncateToWidth(font, content.width);
}

/// Lays out the longest prefix of the text that fits into the width, followed by "…".
void Text::TruncateToWidth(const Font& font, float width) {
  const std::u32string fullText = ToUtf32(markedText.plain);
  const auto layOutPrefix = [&](std::size_t length) {
    const MarkedText prefix{ToUtf8(fullText.substr(0, length)) + "…", markedText.spans};
    return LayOutText(font, prefix, {.size = fittedFontSize, .lineSpacing = lineSpacing});
  };
  // Binary search for the longest prefix that fits into the width.
  std::size_t fittingLength = 0, tooLongLength = fullText.size();
  while (fittingLength + 1 < tooLongLength) {
    const std::size_t middle = (fittingLength + tooLongLength) / 2;
    const bool fits = layOutPrefix(middle).width <= width;
    if (fits) {
      fittingLength = middle;
    } else {
      tooLongLength = middle;
    }
  }
  layout = layOutPrefix(fittingLength);
  // Don't reuse this layout for another width, in which more of the text may fit.
  maxReusableWidth.reset();
}

void Text::Paint(ElementPainter& painter) const {
  painter.DrawBackground(background, Bounds());
  const Rect content = ContentArea();
  const float spaceAbove = AlignmentOffset(verticalAlign, content.height - layout.height);
  painter.DrawText(layout, markedText, {content.x, content.Top() - spaceAbove}, color, bold, glow);
  PaintChildren(painter);
}

// Applies an attribute that is specific to text elements. Returns false for other attributes.
bool Text::ReadTypeSpecificAttribute(const Attribute& attribute) {
  const std::string_view key = attribute.name;
  if (key == "text") {
    SetText(attribute.value);
    return true;
  }
  if (key == "best-fit") {
    const NumberRange fontSizes = attribute.AsRange();
    minFontSize = fontSizes.min;
    maxFontSize = fontSizes.max;
    bestFit = true;
    return true;
  }
  if (key == "align") {
    align = attribute.AsEnum<TextAlign>(
        {{"left", TextAlign::Left}, {"center", TextAlign::Center}, {"right", TextAlign::Right}});
    return true;
  }
  if (key == "align-y") return Assign(verticalAlign, attribute.AsVerticalAlignment());
  if (key == "size") return Assign(fontSize, attribute.AsNumber());
  if (key == "color") return Assign(color, attribute.AsColor());
  if (key == "bold") return Assign(bold, attribute.AsBool());
  if (key == "wrap") return Assign(wraps, attribute.AsBool());
  if (key == "markup") return Assign(parsesMarkup, attribute.AsBool());
  if (key == "line-spacing") return Assign(lineSpacing, attribute.AsNumber());
  // Existing layout files use this name for the glow.
  if (key == "halo") return Assign(glow, attribute.AsColor());
  return false;
}

}  // namespace Plotvane::Ui
