#pragma once

#include <span>

#include "skeletons/Attachment.h"

namespace Plotvane::Skeletons {

/// Computes the vertex positions of a shape (skinning) and calls `addPosition(position)` for each of them.
///  - `deform`: an offset for each influence of the shape; ignored if the number of offsets doesn't match
///  - `transforms`: for each bone, the transform from bone space to the space of the computed positions
void TransformPoints(const Shape& shape, std::span<const Vec2> deform, std::span<const Affine> transforms,
                     auto&& addPosition) {
  const std::span<const Influence> influences = shape.influences;
  const bool isDeformed = deform.size() == influences.size();
  // Returns the position that the vertex would have if only this influence moved it.
  const auto transform = [&](std::size_t index) {
    const Influence& influence = influences[index];
    const Vec2 offset = isDeformed ? deform[index] : Vec2{};
    return transforms[influence.bone].Apply(influence.position + offset);
  };

  const bool hasOneBonePerVertex = shape.influenceCounts.empty();
  if (hasOneBonePerVertex) {
    for (std::size_t i = 0; i < influences.size(); ++i) addPosition(transform(i));
    return;
  }
  std::size_t next = 0;
  for (const std::size_t count : shape.influenceCounts) {
    // The vertex lies at the weighted average of the positions of its influences.
    Vec2 position;
    for (const std::size_t end = next + count; next < end; ++next)
      position = position + transform(next) * influences[next].weight;
    addPosition(position);
  }
}

}  // namespace Plotvane::Skeletons
