#include "platform/ui/Arrangement.h"

#include <algorithm>

namespace Plotvane::Ui {

namespace {

/// Keeps rounding errors from wrapping a row that fits exactly.
constexpr float RoundingTolerance = 0.01f;

/// A child element with its settings and its size.
struct Item {
  Element* element = nullptr;
  const LayoutSettings* settings = nullptr;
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

float TotalSpacing(const LayoutSettings& settings, std::size_t count) {
  return count > 1 ? settings.spacing * static_cast<float>(count - 1) : 0;
}

float TotalWidth(const LayoutSettings& settings, const Items& items) {
  float width = 0;
  for (const Item& item : items) width += item.width;
  return width + TotalSpacing(settings, items.size());
}

float TotalHeight(const LayoutSettings& settings, const Items& items) {
  float height = 0;
  for (const Item& item : items) height += item.height;
  return height + TotalSpacing(settings, items.size());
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
  const float margin = item.settings->margin.Horizontal();
  return item.element->MeasureWidth(availableWidth - margin) + margin;
}

/// `item.width` must be set. Without `availableHeight`, the content determines the height.
float MeasureHeight(const Item& item, std::optional<float> availableHeight) {
  const float margin = item.settings->margin.Vertical();
  if (availableHeight) *availableHeight -= margin;
  return item.element->MeasureHeight(item.width - item.settings->margin.Horizontal(), availableHeight) +
         margin;
}

void SetWidths(Items& items, float availableWidth) {
  for (Item& item : items) item.width = MeasureWidth(item, availableWidth);
}

void SetHeights(Items& items, std::optional<float> availableHeight) {
  for (Item& item : items) item.height = MeasureHeight(item, availableHeight);
}

/// Sets the widths of the elements in a row. Elements with the length `Fill` share the remaining space.
void SetRowWidths(const LayoutSettings& settings, Items& items, float rowWidth) {
  const float totalWidth = rowWidth - TotalSpacing(settings, items.size());
  float remainingWidth = totalWidth;
  float fillCount = 0;
  for (Item& item : items) {
    if (item.settings->width.kind == Length::Kind::Fill) {
      ++fillCount;
      remainingWidth -= item.settings->margin.Horizontal();
    } else {
      // Fractional widths are relative to the whole row. All other widths are limited to the remaining space.
      const bool isFraction = item.settings->width.kind == Length::Kind::FractionOfParent;
      item.width = MeasureWidth(item, isFraction ? totalWidth : std::max(0.0f, remainingWidth));
      remainingWidth -= item.width;
    }
  }
  for (Item& item : items) {
    if (item.settings->width.kind != Length::Kind::Fill) continue;
    const float width = std::max(0.0f, remainingWidth) / fillCount;
    item.width = item.element->MeasureWidth(width) + item.settings->margin.Horizontal();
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
  const std::optional<float> shrunkHeight = item.settings->shrunkHeight;
  if (!shrunkHeight) return height;
  const float availableHeight = totalHeight - ContentHeightOfOthers(items, item);
  const float minHeight = *shrunkHeight + item.settings->margin.Vertical();
  return std::min(height, std::max(availableHeight, minHeight));
}

/// Sets the heights of the elements in a column. Elements with the length `Fill` share the remaining space.
void SetColumnHeights(const LayoutSettings& settings, Items& items, float columnHeight) {
  const float totalHeight = columnHeight - TotalSpacing(settings, items.size());
  float remainingHeight = totalHeight;
  float fillCount = 0;
  for (Item& item : items) {
    if (item.settings->height.kind == Length::Kind::Fill) {
      ++fillCount;
      remainingHeight -= item.settings->margin.Vertical();
    } else {
      item.height = MeasureColumnItemHeight(items, item, totalHeight);
      remainingHeight -= item.height;
    }
  }
  for (Item& item : items) {
    if (item.settings->height.kind != Length::Kind::Fill) continue;
    const float height = std::max(0.0f, remainingHeight) / fillCount;
    item.height = item.element->MeasureHeight(item.width - item.settings->margin.Horizontal(), height) +
                  item.settings->margin.Vertical();
  }
}

/// Returns the width that an element contributes to the content width of its parent. The parent's width isn't
/// known yet, so elements whose width depends on it are measured by their content.
float MeasureNeededWidth(const Item& item, float availableWidth) {
  const LayoutSettings& settings = *item.settings;
  const bool dependsOnParent =
      settings.width.kind == Length::Kind::Fill || settings.width.kind == Length::Kind::FractionOfParent;
  if (!dependsOnParent) return MeasureWidth(item, availableWidth);
  const float padding = settings.padding.Horizontal();
  const float contentWidth =
      item.element->ContentWidth(availableWidth - settings.margin.Horizontal() - padding);
  const float maximumWidth = std::max(settings.minimumWidth, settings.maximumWidth);
  return std::clamp(contentWidth + padding, settings.minimumWidth, maximumWidth) +
         settings.margin.Horizontal();
}

/// Divides elements into rows, like the words of a text: an element that no longer fits begins a new row.
std::vector<Items> WrapIntoRows(const LayoutSettings& settings, Items items, float availableWidth) {
  SetWidths(items, availableWidth);
  std::vector<Items> rows;
  float x = 0;
  for (const Item& item : items) {
    if (rows.empty() || x + item.width > availableWidth + RoundingTolerance) {
      rows.emplace_back();
      x = 0;
    }
    rows.back().push_back(item);
    x += item.width + settings.spacing;
  }
  return rows;
}

/// Returns the total height of stacked rows. Each row is as tall as its tallest element.
float MeasureRowsHeight(const LayoutSettings& settings, std::vector<Items> rows) {
  float height = TotalSpacing(settings, rows.size());
  for (Items& row : rows) {
    SetHeights(row, {});
    height += LargestHeight(row);
  }
  return height;
}

// --- Functions that position the children

/// Aligns an element within an area and arranges its children.
void PlaceItem(const LayoutSettings& parent, const Item& item, const Rect& area) {
  const Alignment alignX = item.settings->alignX.value_or(parent.alignChildrenX);
  const Alignment alignY = item.settings->alignY.value_or(parent.alignChildrenY);
  const float x = area.x + AlignmentOffset(alignX, area.width - item.width);
  const float top = area.Top() - AlignmentOffset(alignY, area.height - item.height);
  const Insets& margin = item.settings->margin;
  item.element->Arrange({x + margin.left, top - item.height + margin.bottom, item.width - margin.Horizontal(),
                         item.height - margin.Vertical()});
}

void PlaceRow(const LayoutSettings& settings, const Items& items, const Rect& area) {
  float x = area.x + AlignmentOffset(settings.alignChildrenX, area.width - TotalWidth(settings, items));
  for (const Item& item : items) {
    PlaceItem(settings, item, {x, area.y, item.width, area.height});
    x += item.width + settings.spacing;
  }
}

void PlaceColumn(const LayoutSettings& settings, const Items& items, const Rect& area) {
  float top =
      area.Top() - AlignmentOffset(settings.alignChildrenY, area.height - TotalHeight(settings, items));
  for (const Item& item : items) {
    PlaceItem(settings, item, {area.x, top - item.height, area.width, item.height});
    top -= item.height + settings.spacing;
  }
}

void PlaceFlow(const LayoutSettings& settings, std::vector<Items> rows, const Rect& area) {
  float top = area.Top();
  for (Items& row : rows) {
    SetHeights(row, {});
    const float height = LargestHeight(row);
    PlaceRow(settings, row, {area.x, top - height, area.width, height});
    top -= height + settings.spacing;
  }
}

}  // namespace

// Returns the sum of the widths if the children are side by side, otherwise the width of the widest child.
float MeasureChildrenWidth(const LayoutSettings& settings, const Children& children, float availableWidth) {
  Items items = ActiveItems(children);
  const bool isSideBySide =
      settings.arrangement == Arrangement::Row || settings.arrangement == Arrangement::Flow;
  if (!isSideBySide) {
    for (Item& item : items) item.width = MeasureNeededWidth(item, std::max(0.0f, availableWidth));
    return LargestWidth(items);
  }
  float remainingWidth = availableWidth - TotalSpacing(settings, items.size());
  for (Item& item : items) {
    item.width = MeasureNeededWidth(item, std::max(0.0f, remainingWidth));
    // In a flow, each item can use the whole width: an item that doesn't fit moves to the next row.
    if (settings.arrangement == Arrangement::Row) remainingWidth -= item.width;
  }
  return std::min(availableWidth, TotalWidth(settings, items));
}

float MeasureChildrenHeight(const LayoutSettings& settings, const Children& children, float width) {
  Items items = ActiveItems(children);
  switch (settings.arrangement) {
    case Arrangement::Layers:
      SetWidths(items, width);
      SetHeights(items, {});
      return LargestHeight(items);
    case Arrangement::Row:
      SetRowWidths(settings, items, width);
      SetHeights(items, {});
      return LargestHeight(items);
    case Arrangement::Column:
      SetWidths(items, width);
      SetHeights(items, {});
      return TotalHeight(settings, items);
    case Arrangement::Flow:
      break;
  }
  return MeasureRowsHeight(settings, WrapIntoRows(settings, std::move(items), width));
}

// Computes the sizes of the children first, then their positions.
void ArrangeChildren(const LayoutSettings& settings, const Children& children, const Rect& area) {
  Items items = ActiveItems(children);
  switch (settings.arrangement) {
    case Arrangement::Layers:
      SetWidths(items, area.width);
      SetHeights(items, area.height);
      for (const Item& item : items) PlaceItem(settings, item, area);
      break;
    case Arrangement::Row:
      SetRowWidths(settings, items, area.width);
      SetHeights(items, area.height);
      PlaceRow(settings, items, area);
      break;
    case Arrangement::Column:
      SetWidths(items, area.width);
      SetColumnHeights(settings, items, area.height);
      PlaceColumn(settings, items, area);
      break;
    case Arrangement::Flow:
      PlaceFlow(settings, WrapIntoRows(settings, std::move(items), area.width), area);
      break;
  }
}

}  // namespace Plotvane::Ui
