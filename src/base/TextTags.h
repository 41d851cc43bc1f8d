#pragma once

#include <cstddef>

namespace Plotvane {

/// Finds the tags of a text: whatever stands between a "<" and the next ">" and is a tag by the caller's
/// rules. All else is ordinary text. The time grows with the length of the text alone, however many brackets
/// are open in it, as long as `isTag` looks only at the start of what it is asked about.
///
///   isTag(begin, end)  whether the text between the two places, brackets and all, is a tag
///   onText(piece)      what stands before, between and behind the tags; never empty
///   onTag(tag)         with its brackets
template <class View, class IsTag, class OnText, class OnTag>
void ReadTags(View text, const IsTag& isTag, const OnText& onText, const OnTag& onTag) {
  std::size_t begin = 0, close = 0;
  for (std::size_t open = 0; (open = text.find('<', open)) != View::npos;) {
    if (close <= open) close = text.find('>', open);
    if (close == View::npos) break;
    if (!isTag(open, close + 1)) {
      ++open;
      continue;
    }
    if (open > begin) onText(text.substr(begin, open - begin));
    onTag(text.substr(open, close + 1 - open));
    begin = open = close + 1;
  }
  if (begin < text.size()) onText(text.substr(begin));
}

}  // namespace Plotvane
