#include "platform/ui/ListView.h"

#include <algorithm>

namespace Plotvane::Ui {

namespace {

/// Number of extra rows: one for a partly visible row at each end of the view, and one above the view.
constexpr std::size_t SpareRows = 3;
constexpr std::size_t NoItem = SIZE_MAX;

}  // namespace

float ListView::RowHeight() const {
  const Element* row = Template();
  return row ? std::max(1.0f, row->MeasureHeight(row->MeasureWidth(ContentArea().width))) : 1;
}

void ListView::Rebuild(std::size_t newItemCount, BindRow newBindRow) {
  if (!Template()) return;
  if (!HasRowContainer()) CreateRowContainer();
  itemCount = newItemCount;
  bindRow = std::move(newBindRow);
  Content()->RemoveChildren();
  itemOfRow.clear();
  CreateMissingRows(ContentArea().height);
}

void ListView::CreateRowContainer() {
  Element* const rowTemplate = Template();
  auto container = std::make_shared<Element>();
  container->SetWidth(Length::Fill());
  Add(std::move(container), 0);
  rowTemplate->SetActive(false);
}

// Creates only enough row elements to fill the view. They are reused for other items as the list scrolls.
void ListView::CreateMissingRows(float viewHeight) {
  const float rowHeight = RowHeight();
  const float visibleRows = std::clamp(viewHeight / rowHeight, 0.0f, static_cast<float>(itemCount));
  const auto rowCount = static_cast<std::size_t>(visibleRows) + SpareRows;
  // The content is as tall as all items together, although only the visible ones have a row element.
  Content()->SetHeight(Length::Units(static_cast<float>(itemCount) * rowHeight));
  for (std::size_t rowIndex = itemOfRow.size(); rowIndex < rowCount; ++rowIndex) {
    auto row = Template()->Copy();
    row->name = std::to_string(rowIndex);
    row->SetActive(false);
    Content()->Add(std::move(row));
    itemOfRow.push_back(NoItem);
  }
  BindVisibleRows();
}

void ListView::Arrange(const Rect& newBounds) {
  if (HasRowContainer()) CreateMissingRows(newBounds.height - GetLayoutSettings().padding.Vertical());
  ScrollView::Arrange(newBounds);
}

// Shows the items at the current scroll position. Reuses the row elements: moves them to the visible
// positions, and binds those whose item has changed.
void ListView::BindVisibleRows() {
  const std::size_t rowCount = itemOfRow.size();
  if (rowCount == 0) return;
  const float rowHeight = RowHeight();
  // After `ScrollTo`, the offset can be beyond the end until the next layout.
  const float offset = std::min(Offset(), MaxOffset());
  const auto firstVisible = static_cast<std::size_t>(offset / rowHeight);
  // Include the item above the view, so that the arrow keys can select it.
  const std::size_t first = firstVisible > 0 ? firstVisible - 1 : 0;
  for (std::size_t item = first; item < first + rowCount; ++item) {
    // Each item always uses the same row element, so rows that stay in view needn't be filled again.
    const std::size_t rowIndex = item % rowCount;
    Element& row = *Content()->Children()[rowIndex];
    row.transform.offset.y = -static_cast<float>(item) * rowHeight;
    if (itemOfRow[rowIndex] == item) continue;
    itemOfRow[rowIndex] = item;
    const bool itemExists = item < itemCount;
    row.SetActive(itemExists);
    if (itemExists && bindRow) bindRow(row, item);
  }
}

}  // namespace Plotvane::Ui
