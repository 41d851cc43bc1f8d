#include "platform/text/RichText.h"

#include <algorithm>

#include <hb.h>

#include "base/Log.h"
#include "base/TextTags.h"
#include "base/Utf.h"

namespace Plotvane {
namespace {

using View = std::u16string_view;

/// Far beyond what a screen can show.
constexpr std::size_t LongestText = 20'000;

hb_unicode_general_category_t Category(char16_t c) {
  return hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
}

bool IsLetterOrDigit(char16_t c) {
  const auto category = Category(c);
  return (category >= HB_UNICODE_GENERAL_CATEGORY_LOWERCASE_LETTER &&
          category <= HB_UNICODE_GENERAL_CATEGORY_UPPERCASE_LETTER) ||
         category == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER;
}

/// How many characters of a run are shown when `count` of the whole text are. A pair comes whole or not at
/// all.
std::size_t Shown(View run, int position, int count) {
  const std::size_t shown = std::clamp<std::ptrdiff_t>(count - position, 0, run.size());
  return SplitsSurrogatePair(run, shown) ? shown - 1 : shown;
}

/// Whether a closing tag names the same element as the opening one, whose value does not matter.
bool Closes(View open, View close) {
  std::size_t name = 0;
  while (name + 2 < open.size() && IsLetterOrDigit(open[name + 1])) ++name;
  const std::size_t length = std::max(name, close.size() - 3);
  return open.substr(1, length) == close.substr(2, length);
}

}  // namespace

RichText::RichText(std::string_view text) : source(ToUtf16(text)) {
  if (source.size() > LongestText) {
    Log::Warning("Of a text of " + std::to_string(source.size()) + " characters only the beginning is shown");
    source.resize(LongestText);
  }
  const View all = source;
  // Tags hold no white space.
  std::size_t space = 0;
  const auto isTag = [&](std::size_t begin, std::size_t end) {
    if (space <= begin) space = all.find_first_of(u" \t\n\r", begin);
    return space >= end;
  };
  const auto addRun = [&](View run) {
    tokens.push_back({Kind::Run, run, visibleLength});
    visibleLength += static_cast<int>(run.size());
  };
  const auto addTag = [&](View tag) {
    const bool closing = tag[1] == u'/';
    tokens.push_back({closing ? Kind::CloseTag : Kind::OpenTag, tag, closing ? -1 : visibleLength});
  };
  ReadTags(all, isTag, addRun, addTag);
  PairTags();
}

void RichText::PairTags() {
  // From the end, so that of nested tags of one name the innermost pair first.
  for (std::size_t i = tokens.size(); i-- > 0;) {
    if (tokens[i].kind != Kind::OpenTag) continue;
    const auto close = std::find_if(tokens.begin() + i, tokens.end(), [&](const Token& token) {
      return token.kind == Kind::CloseTag && token.position < 0 && Closes(tokens[i].text, token.text);
    });
    if (close != tokens.end()) close->position = tokens[i].position;
  }
}

std::string RichText::GetPlainText() const {
  std::u16string plain;
  for (const Token& token : tokens) {
    if (token.kind == Kind::Run) plain += token.text;
  }
  return ToUtf8(plain);
}

std::string RichText::GetVisiblePrefix(int count) const {
  if (count < 1) return {};
  if (count >= visibleLength) return ToUtf8(source);
  std::u16string shown, hidden;
  for (const Token& token : tokens) {
    if (token.kind == Kind::Run) {
      const std::size_t length = Shown(token.text, token.position, count);
      shown += token.text.substr(0, length);
      hidden += token.text.substr(length);
    } else if (token.position < count) {
      shown += token.text;
    }
  }
  return ToUtf8(shown + u"<color=#00000000>" + hidden + u"</color>");
}

}  // namespace Plotvane
