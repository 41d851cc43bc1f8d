#pragma once

#include <memory>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

using Children = std::vector<std::shared_ptr<Element>>;

// Functions that measure and arrange the children of an element. `settings`: the layout settings of that
// element. Sizes exclude its padding.

/// Returns the width that the children need, limited to the available width.
float MeasureChildrenWidth(const LayoutSettings& settings, const Children& children, float availableWidth);
/// Returns the height that the children need if the element has this width.
float MeasureChildrenHeight(const LayoutSettings& settings, const Children& children, float width);
/// Sets the position and size of each child within `area`.
void ArrangeChildren(const LayoutSettings& settings, const Children& children, const Rect& area);

}  // namespace Plotvane::Ui
