#pragma once

#include <memory>
#include <vector>

#include "platform/ui/Element.h"

namespace Plotvane::Ui {

using Children = std::vector<std::shared_ptr<Element>>;

// How a box places its children; sizes are those of the content, without padding.

float MeasureChildrenWidth(const Box& box, const Children& children, float room);
float MeasureChildrenHeight(const Box& box, const Children& children, float width);
void ArrangeChildren(const Box& box, const Children& children, const Rect& room);

}  // namespace Plotvane::Ui
