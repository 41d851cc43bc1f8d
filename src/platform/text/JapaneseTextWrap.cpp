#include "platform/text/JapaneseTextWrap.h"

#include <algorithm>

#include <hb.h>

#include "base/Utf.h"
#include "platform/text/RichText.h"

namespace Plotvane::JapaneseTextWrap {
namespace {

using View = std::u16string_view;

/// Invisible; other programs mark places with it.
constexpr char16_t Marker = 0x200B;

hb_unicode_general_category_t Category(char16_t c) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
}

bool IsHiragana(char16_t c) {
  return c >= 0x3041 && c <= 0x309F;
}

bool IsPunctuation(char16_t c) {
  const auto category = Category(c);
  return category >= HB_UNICODE_GENERAL_CATEGORY_CONNECT_PUNCTUATION &&
         category <= HB_UNICODE_GENERAL_CATEGORY_OPEN_PUNCTUATION;
}

struct Letters {
  int japanese = 0, other = 0;
};

Letters CountLetters(std::string_view text) {
  Letters letters;
  for (char16_t c : ToUtf16(text)) {
    const auto category = Category(c);
    const bool number = category >= HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER &&
                        category <= HB_UNICODE_GENERAL_CATEGORY_OTHER_NUMBER;
    const bool separator = category >= HB_UNICODE_GENERAL_CATEGORY_LINE_SEPARATOR &&
                           category <= HB_UNICODE_GENERAL_CATEGORY_SPACE_SEPARATOR;
    if (c < 0x21 || c == Marker || number || separator || IsPunctuation(c)) continue;
    const bool isJapanese =
        (c >= 0x3000 && c <= 0x30FF) || (c >= 0x4E00 && c <= 0x9FBF) || (c >= 0xFF00 && c <= 0xFFEF);
    ++(isJapanese ? letters.japanese : letters.other);
  }
  return letters;
}

}  // namespace

bool CanStartLine(char16_t character) {
  return !IsPunctuation(character) && View(u"っ？！。、…：；）°ー〜").find(character) == View::npos;
}

LineEnd LineEndBetween(char16_t last, char16_t next) {
  constexpr char16_t FirstJapanese = 0x3000;
  if (last < FirstJapanese && next < FirstJapanese) return LineEnd::InPhrase;
  if (last == FirstJapanese || IsPunctuation(last)) return LineEnd::AfterMark;
  // These two stand before the word that they make polite.
  const bool isPolite = last == u'お' || last == u'ご';
  return IsHiragana(last) && !IsHiragana(next) && !isPolite ? LineEnd::AfterPhrase : LineEnd::InPhrase;
}

std::string Wrap(std::string_view text, int width) {
  if (width < 1 || text.empty()) return std::string(text);
  std::u16string line = ToUtf16(text);
  std::erase(line, Marker);
  for (std::size_t at = 0; (at = line.find(u"...", at)) != View::npos; ++at) line.replace(at, 3, u"…");
  std::erase_if(line, [](char16_t c) { return c == u'\r' || c == u'\n'; });

  const std::size_t full = width;
  std::u16string wrapped;
  std::size_t start = 0;
  while (start + full < line.size()) {
    std::size_t length = full;
    while (length > 0 && !CanStartLine(line[start + length])) --length;
    if (length < full / 2 || length == 0) length = full;
    if (SplitsSurrogatePair(line, start + length)) length += length > 1 ? -1 : 1;
    wrapped.append(line, start, length);
    if (start + length < line.size()) wrapped += u'\n';
    start += length;
  }
  wrapped.append(line, start);
  return ToUtf8(wrapped);
}

std::optional<std::string> WrapJapanese(std::string_view text, int width) {
  const std::string plain = RichText(text).GetPlainText();
  return IsJapaneseText(plain) ? std::optional(Wrap(plain, width)) : std::nullopt;
}

std::vector<std::string> WrapAtPhrases(std::string_view text, std::size_t most) {
  constexpr char16_t WideSpace = 0x3000;
  most = std::max<std::size_t>(most, 2);
  const std::u16string all = ToUtf16(text);
  View rest = all;
  std::vector<std::string> lines;
  const auto mayEnd = [&rest](std::size_t at) {
    return CanStartLine(rest[at]) && rest[at] != WideSpace && !SplitsSurrogatePair(rest, at);
  };
  while (rest.size() > most) {
    std::size_t end = most;
    while (end > 1 && !mayEnd(end)) --end;
    auto best = LineEnd::InPhrase;
    for (std::size_t i = end; i > most * 3 / 5; --i) {
      const auto lineEnd = LineEndBetween(rest[i - 1], rest[i]);
      if (lineEnd <= best || !mayEnd(i)) continue;
      best = lineEnd;
      end = i;
    }
    lines.push_back(ToUtf8(rest.substr(0, end)));
    rest.remove_prefix(end);
  }
  lines.push_back(ToUtf8(rest));
  return lines;
}

bool IsJapaneseText(std::string_view text) {
  const Letters letters = CountLetters(text);
  return letters.other < 2 * letters.japanese;
}

bool HasDotsOnLine(std::string_view text) {
  if (text.find("…") == std::string_view::npos) return false;
  const Letters letters = CountLetters(text);
  // Where nobody says a word, only Japanese writes two of them.
  if (letters.japanese + letters.other == 0) return text.find("……") == std::string_view::npos;
  return letters.other >= 2 * letters.japanese;
}

}  // namespace Plotvane::JapaneseTextWrap
