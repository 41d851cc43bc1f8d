#pragma once

#include "platform/ui/ScrollView.h"

namespace Plotvane::Ui {

/// A list of any length that has only the rows that are seen and a few more: rows that leave one end come
/// back at the other and are asked to show another line. Its one child in the layout is the template of its
/// rows, and its height that of every row.
class ListView : public ScrollView {
 public:
  using ShowRow = std::function<void(Element& row, std::size_t index)>;

  /// Hides the template, drops the old rows and makes new ones. The place in the list stays.
  void Rebuild(std::size_t count, ShowRow showRow);
  std::size_t Count() const { return count; }

  Element* Template() const { return Children().empty() ? nullptr : Children().back().get(); }

  void Arrange(const Rect& area) override;

  ListView() = default;

 protected:
  ListView(const ListView& other) : ScrollView(other) {}
  std::shared_ptr<Element> NewCopy() const override { return std::shared_ptr<Element>(new ListView(*this)); }
  void OnScrolled() override;

 private:
  float RowHeight() const;
  void MakeRows(float visibleHeight);

  std::size_t count = 0;
  ShowRow showRow;
  std::vector<std::size_t> shownIndices;  ///< the line that each row shows
};

}  // namespace Plotvane::Ui
