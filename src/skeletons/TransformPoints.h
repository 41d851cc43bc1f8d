#pragma once

#include <span>

#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {

/// Calls `add(point)` with the position of each point of a shape.
void TransformPoints(const Shape& shape, std::span<const Vec2> deform, std::span<const Affine> placed,
                     auto&& add) {
  const Vec2* moved = deform.size() == shape.influences.size() ? deform.data() : nullptr;
  const auto place = [&](const Influence& influence) {
    const Vec2 position =
        moved ? influence.position + moved[&influence - shape.influences.data()] : influence.position;
    return placed[influence.bone].Apply(position);
  };
  const Influence* influence = shape.influences.data();
  if (shape.influenceCounts.empty()) {
    for (const Influence& only : shape.influences) add(place(only));
    return;
  }
  for (const int count : shape.influenceCounts) {
    Vec2 point;
    for (const Influence* end = influence + count; influence != end; ++influence)
      point = point + place(*influence) * influence->weight;
    add(point);
  }
}

}  // namespace Plotvane::Skeletons
