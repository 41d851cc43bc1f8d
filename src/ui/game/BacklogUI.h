#pragma once

#include <functional>
#include <set>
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
  /// If the layout lacks a required element, appends an error message to `layoutErrors`.
  BacklogUI(Ui::Element& root, std::string& layoutErrors);

  void SetVisible(bool visible);
  bool IsVisible() const { return root.IsActive(); }
  /// Replaces the text and scrolls to its end. A paragraph that begins with a speaker, as in "Marta: Good
  /// morning", gets the speaker's name as its heading.
  void UpdateContent(const std::string& backlog, const std::set<std::string>& speakerNames);

  std::function<void()> onHidden;

  /// Removes bold, italic, size and color tags. Other tags are kept.
  static std::string StripStyleTags(std::string_view text);
  /// Wraps the text at white space into lines of at most `maxCharsPerLine` UTF-16 code units. Words that are
  /// too long are broken. Blank lines are dropped.
  static std::vector<std::string> WrapLines(std::string_view text, int maxCharsPerLine);

 private:
  /// A row of the list. Each line of text takes up two rows: its own and an empty one below.
  struct Row {
    std::string text;
    bool isSpeaker = false;
  };

  void RebuildList();
  void FillRowElement(Ui::Element& element, const Row& row) const;
  void ScrollToEnd();

  // Functions that fill `rows`. They measure texts with `textMeasurer`, which has the list's font.

  void CreateRows(const Ui::Text& textMeasurer);
  void AddWrappedParagraph(const std::string& paragraph, const Ui::Text& textMeasurer);
  std::vector<std::string> WrapParagraph(const std::string& paragraph, const Ui::Text& textMeasurer) const;
  void AddTextRow(Row row);
  /// Returns the name with which the paragraph begins, or an empty string if it has no speaker.
  std::string FindSpeaker(const std::string& paragraph) const;
  void FitFontSizeToWidestRow(Ui::Text& textMeasurer);
  float MaxTextWidth() const;

  Ui::Element& root;
  Ui::ListView* list = nullptr;
  /// The backlog without style tags.
  std::string text;
  std::set<std::string> speakers;
  std::vector<Row> rows;
  /// Width of the list when the text was last wrapped.
  float lastListWidth = 0;
  float fontSize = 0;
  /// Width of the letter T at the layout's font size, which is used to estimate how many letters fit into a
  /// line. 0 until it has been measured.
  float letterWidth = 0;
};

}  // namespace Plotvane
