#pragma once

#include <cstddef>

namespace Plotvane {

/// Splits a text into tags and the text between them. A range from a "<" to the next ">" can be a tag; the
/// caller decides whether it is one or ordinary text.
///
///   isTag(begin, end)  whether the range [begin, end), which includes the brackets, is a tag
///   onText(text)       called for the text before, between and after the tags; the text is never empty
///   onTag(tag)         called for each tag with its brackets
///
/// Runs in linear time, even if the text has many "<" without ">". For this, `isTag` must examine only the
/// first few characters.
template <class View, class IsTag, class OnText, class OnTag>
void ReadTags(View text, const IsTag& isTag, const OnText& onText, const OnTag& onTag) {
  std::size_t textBegin = 0;
  std::size_t close = 0;
  std::size_t open = text.find('<');
  while (open != View::npos) {
    // Several "<" can have the same next ">": search for it only once.
    if (close <= open) close = text.find('>', open);
    if (close == View::npos) break;
    const std::size_t tagEnd = close + 1;
    if (isTag(open, tagEnd)) {
      if (open > textBegin) onText(text.substr(textBegin, open - textBegin));
      onTag(text.substr(open, tagEnd - open));
      textBegin = tagEnd;
      open = text.find('<', tagEnd);
    } else {
      open = text.find('<', open + 1);
    }
  }
  if (textBegin < text.size()) onText(text.substr(textBegin));
}

}  // namespace Plotvane
