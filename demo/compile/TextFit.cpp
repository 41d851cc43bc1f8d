#include "TextFit.h"

#include <algorithm>

#include "platform/text/JapaneseTextWrap.h"
#include "platform/text/TextLayout.h"

namespace Plotvane::Compile {
namespace {

/// Sizes from assets/layouts/game.xml, without margins and padding. `TextFitTest` compares the results with
/// the real layout.
struct ScreenLayout {
  float textWidth;
  /// Limits of the height of the visible text. It's largest if there are no options.
  float minTextHeight, maxTextHeight;
  /// Height that the text and the options share.
  float sharedHeight;
  float optionTextWidth;
  float minOptionHeight;
  /// Space above and below the text of an option.
  float optionPadding;
  float optionSpacing;
  int japaneseCharsPerLine;
};
constexpr ScreenLayout Portrait{.textWidth = 616,
                                .minTextHeight = 204,
                                .maxTextHeight = 862,
                                .sharedHeight = 958,
                                .optionTextWidth = 620,
                                .minOptionHeight = 92,
                                .optionPadding = 36,
                                .optionSpacing = 20,
                                .japaneseCharsPerLine = 18};
constexpr ScreenLayout Landscape{.textWidth = 1156,
                                 .minTextHeight = 153,
                                 .maxTextHeight = 392,
                                 .sharedHeight = 570,
                                 .optionTextWidth = 580,
                                 .minOptionHeight = 66,
                                 .optionPadding = 16,
                                 .optionSpacing = 12,
                                 .japaneseCharsPerLine = 32};

/// The layout ignores such a difference when it decides whether a text must scroll.
constexpr float RoundingTolerance = 0.5f;

constexpr TextStyle TextBoxStyle{.size = 33, .lineSpacing = 1.42f};
constexpr TextStyle JapaneseTextBoxStyle{.size = 34, .lineSpacing = 1.5f};
constexpr TextStyle OptionStyle{.size = 32, .lineSpacing = 1.35f};

int CountLines(const std::string& text, TextStyle style, float width, const Font& font) {
  style.maxWidth = width;
  return static_cast<int>(LayOutText(font, ParseMarkup(text), style).lines.size());
}

float GetLineHeight(const TextStyle& style) {
  return style.size * style.lineSpacing;
}

float EstimateOptionsHeight(const std::vector<std::string>& options, const ScreenLayout& screen,
                            const Font& font) {
  float height = 0;
  for (const std::string& option : options) {
    const int lines = CountLines(option, OptionStyle, screen.optionTextWidth, font);
    const float textHeight = static_cast<float>(lines) * GetLineHeight(OptionStyle);
    height += std::max(screen.minOptionHeight, textHeight + screen.optionPadding) + screen.optionSpacing;
  }
  return height;
}

}  // namespace

TextFit EstimateTextFit(const std::string& text, const std::vector<std::string>& options,
                        const TextFitSettings& settings) {
  const ScreenLayout& screen = settings.isLandscape ? Landscape : Portrait;
  const TextStyle& style = settings.isJapanese ? JapaneseTextBoxStyle : TextBoxStyle;
  const auto japaneseLines =
      settings.isJapanese ? JapaneseTextWrap::WrapJapanese(text, screen.japaneseCharsPerLine) : std::nullopt;
  const float optionsHeight = EstimateOptionsHeight(options, screen, settings.font);
  const float textHeight =
      std::clamp(screen.sharedHeight - optionsHeight, screen.minTextHeight, screen.maxTextHeight);
  return {.lines = CountLines(japaneseLines.value_or(text), style, screen.textWidth, settings.font),
          .visibleLines = static_cast<int>((textHeight + RoundingTolerance) / GetLineHeight(style))};
}

}  // namespace Plotvane::Compile
