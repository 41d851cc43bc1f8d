#include "platform/ui/Arrangement.h"

#include <algorithm>

namespace Plotvane::Ui {

namespace {

/// Keeps rounding errors from wrapping a row that fits exactly.
constexpr float RoundingTolerance = 0.01f;

/// A child element with its settings and its size.
struct Item {
  Element* element = nullptr;
  const Box* box = nullptr;
  // Measured size, including the margins.
  float width = 0;
  float height = 0;
};

using Items = std::vector<Item>;

/// Returns only the active children: inactive ones take no space.
Items ActiveItems(const Children& children) {
  Items items;
  items.reserve(children.size());
  for (const auto& child : children) {
    if (child->IsActive()) items.push_back({child.get(), &child->GetLayoutSettings()});
  }
  return items;
}

float TotalSpacing(const Box& box, std::size_t count) {
  return count > 1 ? box.spacing * static_cast<float>(count - 1) : 0;
}

float TotalWidth(const Box& box, const Items& items) {
  float width = 0;
  for (const Item& item : items) width += item.width;
  return width + TotalSpacing(box, items.size());
}

float TotalHeight(const Box& box, const Items& items) {
  float height = 0;
  for (const Item& item : items) height += item.height;
  return height + TotalSpacing(box, items.size());
}

float LargestWidth(const Items& items) {
  float width = 0;
  for (const Item& item : items) width = std::max(width, item.width);
  return width;
}

float LargestHeight(const Items& items) {
  float height = 0;
  for (const Item& item : items) height = std::max(height, item.height);
  return height;
}

// --- Functions that measure the children

float MeasureWidth(const Item& item, float availableWidth) {
  const float margin = item.box->margin.Horizontal();
  return item.element->MeasureWidth(availableWidth - margin) + margin;
}

/// `item.width` must be set. Without `availableHeight`, the content determines the height.
float MeasureHeight(const Item& item, std::optional<float> availableHeight) {
  const float margin = item.box->margin.Vertical();
  if (availableHeight) *availableHeight -= margin;
  return item.element->MeasureHeight(item.width - item.box->margin.Horizontal(), availableHeight) + margin;
}

void SetWidths(Items& items, float availableWidth) {
  for (Item& item : items) item.width = MeasureWidth(item, availableWidth);
}

void SetHeights(Items& items, std::optional<float> availableHeight) {
  for (Item& item : items) item.height = MeasureHeight(item, availableHeight);
}

/// Sets the widths of the elements in a row. Those with the length `Fill` share the space that the others
/// leave.
void SetRowWidths(const Box& box, Items& items, float rowWidth) {
  const float totalWidth = rowWidth - TotalSpacing(box, items.size());
  float remainingWidth = totalWidth;
  float fillCount = 0;
  for (Item& item : items) {
    if (item.box->width.kind == Length::Kind::Fill) {
      ++fillCount;
      remainingWidth -= item.box->margin.Horizontal();
    } else {
      // Fractional widths are relative to the whole row. All other widths are limited to the remaining space.
      const bool isFraction = item.box->width.kind == Length::Kind::Fraction;
      item.width = MeasureWidth(item, isFraction ? totalWidth : std::max(0.0f, remainingWidth));
      remainingWidth -= item.width;
    }
  }
  for (Item& item : items) {
    if (item.box->width.kind != Length::Kind::Fill) continue;
    const float width = std::max(0.0f, remainingWidth) / fillCount;
    item.width = item.element->MeasureWidth(width) + item.box->margin.Horizontal();
  }
}

/// Returns the total content height of all items except `excluded`.
float ContentHeightOfOthers(const Items& items, const Item& excluded) {
  float height = 0;
  for (const Item& item : items) {
    if (&item != &excluded) height += MeasureHeight(item, {});
  }
  return height;
}

/// Returns the height of an element in a column. If the column is too small for its elements, an element with
/// a `shrunkHeight` can shrink below the height of its content, down to `shrunkHeight`.
float MeasureColumnItemHeight(const Items& items, const Item& item, float totalHeight) {
  const float height = MeasureHeight(item, totalHeight);
  const std::optional<float> shrunkHeight = item.box->shrunkHeight;
  if (!shrunkHeight) return height;
  const float availableHeight = totalHeight - ContentHeightOfOthers(items, item);
  const float minHeight = *shrunkHeight + item.box->margin.Vertical();
  return std::min(height, std::max(availableHeight, minHeight));
}

/// Sets the heights of the elements in a column. Those with the length `Fill` share the space that the others
/// leave.
void SetColumnHeights(const Box& box, Items& items, float columnHeight) {
  const float totalHeight = columnHeight - TotalSpacing(box, items.size());
  float remainingHeight = totalHeight;
  float fillCount = 0;
  for (Item& item : items) {
    if (item.box->height.kind == Length::Kind::Fill) {
      ++fillCount;
      remainingHeight -= item.box->margin.Vertical();
    } else {
      item.height = MeasureColumnItemHeight(items, item, totalHeight);
      remainingHeight -= item.height;
    }
  }
  for (Item& item : items) {
    if (item.box->height.kind != Length::Kind::Fill) continue;
    const float height = std::max(0.0f, remainingHeight) / fillCount;
    item.height = item.element->MeasureHeight(item.width - item.box->margin.Horizontal(), height) +
                  item.box->margin.Vertical();
  }
}

/// Returns the width that an element contributes to the content width of its parent. The parent's width isn't
/// known yet, so elements whose width depends on it are measured by their content.
float MeasureNeededWidth(const Item& item, float availableWidth) {
  const Box& box = *item.box;
  const bool dependsOnParent =
      box.width.kind == Length::Kind::Fill || box.width.kind == Length::Kind::Fraction;
  if (!dependsOnParent) return MeasureWidth(item, availableWidth);
  const float padding = box.padding.Horizontal();
  const float contentWidth = item.element->ContentWidth(availableWidth - box.margin.Horizontal() - padding);
  const float maximumWidth = std::max(box.minimumWidth, box.maximumWidth);
  return std::clamp(contentWidth + padding, box.minimumWidth, maximumWidth) + box.margin.Horizontal();
}

/// Divides elements into rows, like the words of a text: an element that no longer fits begins a new row.
std::vector<Items> WrapIntoRows(const Box& box, Items items, float availableWidth) {
  SetWidths(items, availableWidth);
  std::vector<Items> rows;
  float x = 0;
  for (const Item& item : items) {
    if (rows.empty() || x + item.width > availableWidth + RoundingTolerance) {
      rows.emplace_back();
      x = 0;
    }
    rows.back().push_back(item);
    x += item.width + box.spacing;
  }
  return rows;
}

/// Returns the total height of stacked rows. Each row is as tall as its tallest element.
float MeasureRowsHeight(const Box& box, std::vector<Items> rows) {
  float height = TotalSpacing(box, rows.size());
  for (Items& row : rows) {
    SetHeights(row, {});
    height += LargestHeight(row);
  }
  return height;
}

// --- Functions that position the children

/// Aligns an element within an area and arranges its children.
void PlaceItem(const Box& parent, const Item& item, const Rect& area) {
  const Alignment alignX = item.box->alignX.value_or(parent.alignChildrenX);
  const Alignment alignY = item.box->alignY.value_or(parent.alignChildrenY);
  const float x = area.x + AlignmentOffset(alignX, area.width - item.width);
  const float top = area.Top() - AlignmentOffset(alignY, area.height - item.height);
  const Insets& margin = item.box->margin;
  item.element->Arrange({x + margin.left, top - item.height + margin.bottom, item.width - margin.Horizontal(),
                         item.height - margin.Vertical()});
}

void PlaceRow(const Box& box, const Items& items, const Rect& area) {
  float x = area.x + AlignmentOffset(box.alignChildrenX, area.width - TotalWidth(box, items));
  for (const Item& item : items) {
    PlaceItem(box, item, {x, area.y, item.width, area.height});
    x += item.width + box.spacing;
  }
}

void PlaceColumn(const Box& box, const Items& items, const Rect& area) {
  float top = area.Top() - AlignmentOffset(box.alignChildrenY, area.height - TotalHeight(box, items));
  for (const Item& item : items) {
    PlaceItem(box, item, {area.x, top - item.height, area.width, item.height});
    top -= item.height + box.spacing;
  }
}

void PlaceFlow(const Box& box, std::vector<Items> rows, const Rect& area) {
  float top = area.Top();
  for (Items& row : rows) {
    SetHeights(row, {});
    const float height = LargestHeight(row);
    PlaceRow(box, row, {area.x, top - height, area.width, height});
    top -= height + box.spacing;
  }
}

}  // namespace

// Children that are side by side need the sum of their widths, all others the width of the widest one.
float MeasureChildrenWidth(const Box& box, const Children& children, float availableWidth) {
  Items items = ActiveItems(children);
  const bool isSideBySide = box.arrangement == Arrangement::Row || box.arrangement == Arrangement::Flow;
  if (!isSideBySide) {
    for (Item& item : items) item.width = MeasureNeededWidth(item, std::max(0.0f, availableWidth));
    return LargestWidth(items);
  }
  float remainingWidth = availableWidth - TotalSpacing(box, items.size());
  for (Item& item : items) {
    item.width = MeasureNeededWidth(item, std::max(0.0f, remainingWidth));
    // In a flow, each item can use the whole width, as it moves to the next row if it doesn't fit.
    if (box.arrangement == Arrangement::Row) remainingWidth -= item.width;
  }
  return std::min(availableWidth, TotalWidth(box, items));
}

float MeasureChildrenHeight(const Box& box, const Children& children, float width) {
  Items items = ActiveItems(children);
  switch (box.arrangement) {
    case Arrangement::Layers:
      SetWidths(items, width);
      SetHeights(items, {});
      return LargestHeight(items);
    case Arrangement::Row:
      SetRowWidths(box, items, width);
      SetHeights(items, {});
      return LargestHeight(items);
    case Arrangement::Column:
      SetWidths(items, width);
      SetHeights(items, {});
      return TotalHeight(box, items);
    case Arrangement::Flow:
      break;
  }
  return MeasureRowsHeight(box, WrapIntoRows(box, std::move(items), width));
}

// Computes the sizes of the children first, then their positions.
void ArrangeChildren(const Box& box, const Children& children, const Rect& area) {
  Items items = ActiveItems(children);
  switch (box.arrangement) {
    case Arrangement::Layers:
      SetWidths(items, area.width);
      SetHeights(items, area.height);
      for (const Item& item : items) PlaceItem(box, item, area);
      break;
    case Arrangement::Row:
      SetRowWidths(box, items, area.width);
      SetHeights(items, area.height);
      PlaceRow(box, items, area);
      break;
    case Arrangement::Column:
      SetWidths(items, area.width);
      SetColumnHeights(box, items, area.height);
      PlaceColumn(box, items, area);
      break;
    case Arrangement::Flow:
      PlaceFlow(box, WrapIntoRows(box, std::move(items), area.width), area);
      break;
  }
}

}  // namespace Plotvane::Ui
