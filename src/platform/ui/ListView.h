#pragma once

#include "platform/ui/ScrollView.h"

namespace Plotvane::Ui {

/// A virtualized list: it creates only as many row elements as fit into the view, plus a few spare ones. Rows
/// that scroll out of view are reused for other items. In the layout file, the only child of the list is the
/// template of the rows; all rows have its height.
class ListView : public ScrollView {
 public:
  /// Fills a row element with the content of the item at `index`.
  using BindRow = std::function<void(Element& row, std::size_t index)>;

  /// Recreates all rows, for example after the items have changed. Keeps the scroll position.
  void Rebuild(std::size_t itemCount, BindRow bindRow);
  std::size_t Count() const { return itemCount; }

  Element* Template() const { return Children().empty() ? nullptr : Children().back().get(); }

  void Arrange(const Rect& newBounds) override;

  ListView() = default;

 protected:
  ListView(const ListView& other) : ScrollView(other) {}
  std::shared_ptr<Element> CloneWithoutChildren() const override {
    return std::shared_ptr<Element>(new ListView(*this));
  }
  void OnScrolled() override { BindVisibleRows(); }

 private:
  bool HasRowContainer() const { return Children().size() == 2; }
  void CreateRowContainer();
  float RowHeight() const;
  void CreateMissingRows(float viewHeight);
  void BindVisibleRows();

  std::size_t itemCount = 0;
  BindRow bindRow;
  std::vector<std::size_t> itemOfRow;  ///< for each row element, the index of the item that it shows
};

}  // namespace Plotvane::Ui
