#include "platform/text/Markup.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/TextTags.h"
#include "base/Utf.h"

namespace Plotvane {

namespace {

constexpr std::pair<std::string_view, std::uint32_t> NamedColors[] = {
    {"aqua", 0x00FFFFFF},   {"black", 0x000000FF},     {"blue", 0x0000FFFF},    {"brown", 0xA52A2AFF},
    {"cyan", 0x00FFFFFF},   {"darkblue", 0x0000A0FF},  {"fuchsia", 0xFF00FFFF}, {"green", 0x008000FF},
    {"grey", 0x808080FF},   {"lightblue", 0xADD8E6FF}, {"lime", 0x00FF00FF},    {"magenta", 0xFF00FFFF},
    {"maroon", 0x800000FF}, {"navy", 0x000080FF},      {"olive", 0x808000FF},   {"orange", 0xFFA500FF},
    {"purple", 0x800080FF}, {"red", 0xFF0000FF},       {"silver", 0xC0C0C0FF},  {"teal", 0x008080FF},
    {"white", 0xFFFFFFFF},  {"yellow", 0xFFFF00FF},
};

Color FromRgba(std::uint32_t rgba) {
  const auto channel = [&](int shift) { return static_cast<float>((rgba >> shift) & 255) / 255; };
  return {channel(24), channel(16), channel(8), channel(0)};
}

std::string_view RemoveQuotes(std::string_view value) {
  const bool isQuoted = value.size() >= 2 && value.front() == '"' && value.back() == '"';
  return isQuoted ? value.substr(1, value.size() - 2) : value;
}

std::optional<float> ParseFontSize(std::string_view text) {
  constexpr int MinSize = 1, MaxSize = 1000;
  const char* const textEnd = text.data() + text.size();
  int size = 0;
  const auto [end, error] = std::from_chars(text.data(), textEnd, size);
  if (error != std::errc{} || end != textEnd || size < MinSize || size > MaxSize) return std::nullopt;
  return static_cast<float>(size);
}

/// The tags that are open at the current position of the parser.
class OpenTags {
 public:
  /// Opens or closes a tag, given without its angle brackets. Returns false if it isn't a supported tag.
  bool Apply(std::string_view tag) { return tag.starts_with('/') ? Close(tag.substr(1)) : Open(tag); }

  /// Returns a span with the style that results from the open tags.
  MarkupSpan MakeSpan(std::size_t begin) const {
    MarkupSpan span{.begin = begin, .bold = boldCount > 0, .italic = italicCount > 0};
    if (!sizes.empty()) span.size = sizes.back();
    if (!colors.empty()) span.color = colors.back();
    return span;
  }

 private:
  /// Handles an opening tag such as "b" or "color=red". Returns false if it isn't supported.
  bool Open(std::string_view tag) {
    constexpr std::string_view SizePrefix = "size=", ColorPrefix = "color=";
    if (tag == "b") {
      ++boldCount;
    } else if (tag == "i") {
      ++italicCount;
    } else if (tag.starts_with(SizePrefix)) {
      const auto size = ParseFontSize(RemoveQuotes(tag.substr(SizePrefix.size())));
      if (!size) return false;
      sizes.push_back(*size);
    } else if (tag.starts_with(ColorPrefix)) {
      const auto color = ParseColor(RemoveQuotes(tag.substr(ColorPrefix.size())));
      if (!color) return false;
      colors.push_back(*color);
    } else {
      return false;
    }
    return true;
  }

  /// Handles a closing tag. Returns false if it isn't supported. Without an opening tag, it has no effect.
  bool Close(std::string_view name) {
    if (name == "b") {
      boldCount = std::max(0, boldCount - 1);
    } else if (name == "i") {
      italicCount = std::max(0, italicCount - 1);
    } else if (name == "size") {
      if (!sizes.empty()) sizes.pop_back();
    } else if (name == "color") {
      if (!colors.empty()) colors.pop_back();
    } else {
      return false;
    }
    return true;
  }

  int boldCount = 0, italicCount = 0;
  std::vector<float> sizes;
  std::vector<Color> colors;
};

/// Adds a span, unless it has the same style as the previous span. Replaces the previous span if it is empty.
void AddSpan(MarkedText& marked, const MarkupSpan& span) {
  if (!marked.spans.empty()) {
    MarkupSpan& previous = marked.spans.back();
    if (previous.begin == span.begin) {
      previous = span;
      return;
    }
    MarkupSpan continued = previous;
    continued.begin = span.begin;
    if (continued == span) return;
  }
  marked.spans.push_back(span);
}

/// Replaces invalid UTF-8 and U+FFFF. An incomplete character at the end would make the layout code read
/// beyond the text, and the line breaker takes U+FFFF for the end of the text.
std::string SanitizeForLayout(std::string_view text) {
  std::string sanitized = SanitizeUtf8(text);
  ReplaceAll(sanitized, "\uFFFF", "\uFFFD");
  return sanitized;
}

/// Parses "RRGGBB" or "RRGGBBAA".
std::optional<Color> ParseHexColor(std::string_view digits) {
  const char* const digitsEnd = digits.data() + digits.size();
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digitsEnd, value, 16);
  if (error != std::errc{} || end != digitsEnd) return std::nullopt;
  constexpr std::uint32_t Opaque = 255;
  if (digits.size() == 6) return FromRgba(value << 8 | Opaque);
  if (digits.size() == 8) return FromRgba(value);
  return std::nullopt;
}

}  // namespace

std::optional<Color> ParseColor(std::string_view text) {
  if (text.starts_with('#')) return ParseHexColor(text.substr(1));
  for (const auto& [name, rgba] : NamedColors) {
    if (name == text) return FromRgba(rgba);
  }
  return std::nullopt;
}

// Parses markup such as "A <b>word</b>" into plain text and styled spans.
MarkedText ParseMarkup(std::string_view text) {
  MarkedText marked;
  marked.plain.reserve(text.size());
  OpenTags openTags;
  marked.spans.push_back(openTags.MakeSpan(0));
  // `ReadTags` calls `applyTag` for everything in angle brackets. If `applyTag` returns false, the brackets
  // and their content are ordinary text.
  const auto applyTag = [&](std::size_t begin, std::size_t end) {
    const std::string_view withoutBrackets = text.substr(begin + 1, end - begin - 2);
    return openTags.Apply(withoutBrackets);
  };
  const auto addText = [&](std::string_view piece) { marked.plain += SanitizeForLayout(piece); };
  // The text after a tag begins a new span.
  const auto addSpan = [&](std::string_view) { AddSpan(marked, openTags.MakeSpan(marked.plain.size())); };
  ReadTags(text, applyTag, addText, addSpan);
  return marked;
}

MarkedText MakeUnstyledText(std::string_view text) {
  return {SanitizeForLayout(text), {MarkupSpan{}}};
}

}  // namespace Plotvane
