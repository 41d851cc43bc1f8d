#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Plotvane {

/// A text with inline markup, prepared once so that it can be shown while it types itself out: the part still
/// to come stands there in transparent colour, which keeps every line in its place. Counts are 16-bit units.
class RichText {
 public:
  explicit RichText(std::string_view text);
  RichText(const RichText&) = delete;
  RichText& operator=(const RichText&) = delete;

  std::string GetPlainText() const;
  /// The text to show when `count` visible characters are typed.
  std::string GetVisiblePrefix(int count) const;

  int visibleLength = 0;

 private:
  enum class Kind { Run, OpenTag, CloseTag };
  struct Token {
    Kind kind;
    std::u16string_view text;
    /// Visible characters before it; a closing tag takes the position of its opening tag, -1 without one.
    int position;
  };
  void PairTags();

  std::u16string source;
  std::vector<Token> tokens;
};

}  // namespace Plotvane
