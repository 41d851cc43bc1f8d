#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ui/Layout.h"
#include "platform/ui/ListView.h"

namespace Plotvane {

/// What was read so far. Opens at its end; a backlog of any length costs one pass over its text.
class BacklogUI {
 public:
  BacklogUI(Ui::Element& root, std::string& missing);

  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }
  void UpdateContent(const std::string& text);

  std::function<void()> onHidden;

  /// The text without its bold, italic, size and colour tags; others stay.
  static std::string StripStyleTags(std::string_view text);
  /// The text in lines of at most so many 16-bit units, broken at white space where there is some. Blank
  /// lines go.
  static std::vector<std::string> WrapLines(std::string_view text, int width);

 private:
  void FitFont();

  Ui::Element& root;
  Ui::ListView* list = nullptr;
  struct Line {
    std::string text;
    bool isContinued;  ///< goes on with what the line above says
  };
  std::vector<Line> lines;
  float fontSize = 0;
  /// Of one character in the layout's font size; 0 before the first use.
  float advance = 0;
};

}  // namespace Plotvane
