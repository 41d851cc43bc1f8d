#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/graphics/Mesh.h"

namespace Plotvane::Skeletons {

/// Cuts triangles along a polygon, which may have dents. Keeps its memory from frame to frame.
class Clipper {
 public:
  /// In either sense of turning.
  void SetPolygon(std::span<const Vec2> points);
  /// Lets everything pass again.
  void Clear() { pieces.clear(); }
  bool IsActive() const { return !pieces.empty(); }

  /// Cuts the triangles of `vertices` and calls `add(corners)` for each convex rest, its corners in order.
  void Cut(std::span<const Vertex> vertices, std::span<const std::uint16_t> triangles, auto&& add) {
    for (std::size_t i = 0; i + 2 < triangles.size(); i += 3) {
      for (const Piece& piece : pieces) {
        const auto rest =
            Cut({vertices[triangles[i]], vertices[triangles[i + 1]], vertices[triangles[i + 2]]}, piece);
        if (rest.size() >= 3) add(rest);
      }
    }
  }

 private:
  /// A convex part of the polygon, counter-clockwise.
  using Piece = std::vector<Vec2>;

  std::span<const Vertex> Cut(const Vertex (&triangle)[3], const Piece& piece);

  std::vector<Piece> pieces;
  std::vector<Vertex> corners, kept;
};

}  // namespace Plotvane::Skeletons
