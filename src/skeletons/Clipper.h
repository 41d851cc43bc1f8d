#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/graphics/Mesh.h"

namespace Plotvane::Skeletons {

/// Clips triangles to a polygon, which may be concave. Reuse the object across frames to avoid allocations.
class Clipper {
 public:
  /// Sets the polygon to clip to. Its points may be in clockwise or counterclockwise order.
  void SetPolygon(std::span<const Vec2> points);
  /// Removes the polygon, so that `IsActive` returns false.
  void Clear() { pieces.clear(); }
  bool IsActive() const { return !pieces.empty(); }

  /// Clips triangles to the polygon. Calls `addConvexPolygon(part)` for each part of a triangle that lies
  /// inside.
  void Clip(std::span<const Vertex> vertices, std::span<const std::uint16_t> indices,
            auto&& addConvexPolygon) {
    for (std::size_t i = 0; i + 2 < indices.size(); i += 3) {
      const Vertex triangle[] = {vertices[indices[i]], vertices[indices[i + 1]], vertices[indices[i + 2]]};
      for (const ConvexPiece& convexPiece : pieces) {
        ClipTriangle(triangle, convexPiece);
        if (clippedVertices.size() >= 3) addConvexPolygon(std::span<const Vertex>(clippedVertices));
      }
    }
  }

 private:
  /// A convex part of the clipping polygon. Its corners are in counterclockwise order.
  using ConvexPiece = std::vector<Vec2>;

  /// Stores the intersection of the triangle and the piece in `clippedVertices`.
  void ClipTriangle(const Vertex (&triangle)[3], const ConvexPiece& convexPiece);
  /// Cuts off the part of the polygon `clippedVertices` that lies to the right of a line.
  void ClipToLeftOfLine(Vec2 lineStart, Vec2 lineEnd);

  std::vector<ConvexPiece> pieces;
  /// The vertices of the triangle while it is being clipped. Clipping can add and remove vertices.
  std::vector<Vertex> clippedVertices;
  /// The result of `ClipToLeftOfLine` while it is being computed. A member, so that its memory is reused.
  std::vector<Vertex> remainingVertices;
};

}  // namespace Plotvane::Skeletons
