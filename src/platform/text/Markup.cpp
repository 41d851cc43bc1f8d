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

Color FromHex(std::uint32_t rgba) {
  const auto part = [&](int shift) { return static_cast<float>((rgba >> shift) & 255) / 255; };
  return {part(24), part(16), part(8), part(0)};
}

std::string_view Unquoted(std::string_view value) {
  if (value.size() >= 2 && value.front() == '"' && value.back() == '"')
    return value.substr(1, value.size() - 2);
  return value;
}

/// The tags that are open at one place.
struct OpenTags {
  int bold = 0, italic = 0;
  std::vector<float> sizes;
  std::vector<Color> colors;

  /// False when `tag`, the text between the brackets, is none of ours.
  bool Apply(std::string_view tag) {
    if (tag == "b") return ++bold;
    if (tag == "i") return ++italic;
    if (tag == "/b") return bold = std::max(0, bold - 1), true;
    if (tag == "/i") return italic = std::max(0, italic - 1), true;
    if (tag == "/size") return Close(sizes);
    if (tag == "/color") return Close(colors);
    if (tag.starts_with("size=")) {
      const auto value = Unquoted(tag.substr(5));
      int size = 0;
      const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), size);
      if (error != std::errc{} || end != value.data() + value.size() || size < 1 || size > 1000) return false;
      sizes.push_back(static_cast<float>(size));
      return true;
    }
    if (tag.starts_with("color=")) {
      const auto color = ParseColor(Unquoted(tag.substr(6)));
      if (!color) return false;
      colors.push_back(*color);
      return true;
    }
    return false;
  }

  MarkupSpan SpanFrom(std::size_t begin) const {
    MarkupSpan span{begin, bold > 0, italic > 0, {}, {}};
    if (!sizes.empty()) span.size = sizes.back();
    if (!colors.empty()) span.color = colors.back();
    return span;
  }

 private:
  template <class T>
  static bool Close(std::vector<T>& open) {
    if (!open.empty()) open.pop_back();
    return true;
  }
};

void AddSpan(MarkedText& marked, MarkupSpan span) {
  if (!marked.spans.empty()) {
    MarkupSpan& last = marked.spans.back();
    if (last.begin == span.begin) {
      last = span;
      return;
    }
    MarkupSpan same = span;
    same.begin = last.begin;
    if (same == last) return;
  }
  marked.spans.push_back(span);
}

/// Those who lay a text out read on behind a torn character, and take U+FFFF for its end.
std::string Showable(std::string_view text) {
  std::string showable = SanitizeUtf8(text);
  for (std::size_t at = 0; (at = showable.find("\uFFFF", at)) != std::string::npos;)
    showable.replace(at, 3, "\uFFFD");
  return showable;
}

}  // namespace

std::optional<Color> ParseColor(std::string_view text) {
  if (text.starts_with('#')) {
    text.remove_prefix(1);
    std::uint32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    if (text.size() == 6) return FromHex(value << 8 | 255);
    if (text.size() == 8) return FromHex(value);
    return std::nullopt;
  }
  for (const auto& [name, value] : NamedColors) {
    if (name == text) return FromHex(value);
  }
  return std::nullopt;
}

MarkedText ParseMarkup(std::string_view text) {
  MarkedText marked;
  marked.plain.reserve(text.size());
  OpenTags open;
  marked.spans.push_back(open.SpanFrom(0));
  ReadTags(
      text,
      [&](std::size_t begin, std::size_t end) { return open.Apply(text.substr(begin + 1, end - begin - 2)); },
      [&](std::string_view piece) { marked.plain += Showable(piece); },
      [&](std::string_view) { AddSpan(marked, open.SpanFrom(marked.plain.size())); });
  return marked;
}

MarkedText PlainMarkup(std::string_view text) {
  return {Showable(text), {MarkupSpan{}}};
}

}  // namespace Plotvane
