#pragma once

#include <span>

#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {

/// Computes the vertex positions of a shape (skinning) and calls `add(position)` for each of them. `deform`:
/// an offset for each influence; ignored if it has a different size. `transforms`: the transform of each bone
/// from bone space.
void TransformPoints(const Shape& shape, std::span<const Vec2> deform, std::span<const Affine> transforms,
                     auto&& add) {
  const Influence* const influences = shape.influences.data();
  const bool isDeformed = deform.size() == shape.influences.size();
  const auto transform = [&](const Influence& influence) {
    const auto index = &influence - influences;
    const Vec2 offset = isDeformed ? deform[index] : Vec2{};
    return transforms[influence.bone].Apply(influence.position + offset);
  };
  if (shape.influenceCounts.empty()) {
    for (const Influence& influence : shape.influences) add(transform(influence));
    return;
  }
  const Influence* influence = influences;
  for (const int count : shape.influenceCounts) {
    Vec2 position;
    for (const Influence* const end = influence + count; influence != end; ++influence)
      position = position + transform(*influence) * influence->weight;
    add(position);
  }
}

}  // namespace Plotvane::Skeletons
