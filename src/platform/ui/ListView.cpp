#include "platform/ui/ListView.h"

#include <algorithm>

namespace Plotvane::Ui {

namespace {

constexpr std::size_t SpareRows = 3;
constexpr std::size_t Nothing = SIZE_MAX;

}  // namespace

float ListView::RowHeight() const {
  const Element* row = Template();
  return row ? std::max(1.0f, row->HeightFor(row->WidthIn(ContentArea().width))) : 1;
}

void ListView::Rebuild(std::size_t newCount, ShowRow newShowRow) {
  Element* row = Template();
  if (!row) return;
  if (Children().size() == 1) {
    auto rows = std::make_shared<Element>();
    rows->SetWidth(Length::Fill());
    Add(std::move(rows), 0);
    row->SetActive(false);
  }
  count = newCount;
  showRow = std::move(newShowRow);
  Content()->RemoveChildren();
  shownIndices.clear();
  MakeRows(ContentArea().height);
}

void ListView::MakeRows(float visibleHeight) {
  const float height = RowHeight();
  const auto wanted = static_cast<std::size_t>(std::max(0.0f, visibleHeight) / height) + SpareRows;
  Content()->SetHeight(Length::Units(static_cast<float>(count) * height));
  while (shownIndices.size() < wanted) {
    auto row = Template()->Copy();
    row->name = std::to_string(shownIndices.size());
    row->SetActive(false);
    Content()->Add(std::move(row));
    shownIndices.push_back(Nothing);
  }
  OnScrolled();
}

void ListView::Arrange(const Rect& area) {
  if (Children().size() == 2) MakeRows(area.height - GetBox().padding.Height());
  ScrollView::Arrange(area);
}

void ListView::OnScrolled() {
  const std::size_t rows = shownIndices.size();
  if (rows == 0) return;
  const float height = RowHeight();
  const auto firstSeen = static_cast<std::size_t>(std::min(Offset(), LargestOffset()) / height);
  const std::size_t first = firstSeen > 0 ? firstSeen - 1 : 0;
  for (std::size_t index = first; index < first + rows; ++index) {
    const std::size_t slot = index % rows;
    Element& row = *Content()->Children()[slot];
    row.motion.offset.y = -static_cast<float>(index) * height;
    if (shownIndices[slot] == index) continue;
    shownIndices[slot] = index;
    row.SetActive(index < count);
    if (index < count && showRow) showRow(row, index);
  }
}

}  // namespace Plotvane::Ui
