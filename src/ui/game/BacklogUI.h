#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ui/Layout.h"
#include "platform/ui/ListView.h"
#include "platform/ui/Text.h"

namespace Plotvane {

/// Shows the texts that the player has already read, scrolled to the end. Only the visible lines become UI
/// elements, so a long backlog opens quickly.
class BacklogUI {
 public:
  /// Appends the names of elements that the layout lacks to `missing`.
  BacklogUI(Ui::Element& root, std::string& missing);

  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }
  /// Replaces the text and scrolls to its end.
  void UpdateContent(const std::string& newText);

  std::function<void()> onHidden;

  /// Removes bold, italic, size and color tags. Other tags stay.
  static std::string StripStyleTags(std::string_view text);
  /// Wraps the text at white space into lines of at most `width` UTF-16 code units. Words that are too long
  /// are broken. Blank lines are dropped.
  static std::vector<std::string> WrapLines(std::string_view text, int width);

 private:
  void ShowText();
  struct Line {
    std::string text;
    /// Whether the line continues the one above it. Such lines are indented.
    bool isContinuation;
  };

  void WrapText(const Ui::Text& label);
  void FitFont(Ui::Text& label);
  /// Width that a line of text may have.
  float TextWidth() const;

  Ui::Element& root;
  Ui::ListView* list = nullptr;
  std::string text;
  /// The text as it was wrapped for `wrappedWidth`, the width of the list.
  std::vector<Line> lines;
  float wrappedWidth = 0;
  float fontSize = 0;
  /// Width of the letter T at the layout's font size. 0 until it has been measured.
  float letterWidth = 0;
};

}  // namespace Plotvane
