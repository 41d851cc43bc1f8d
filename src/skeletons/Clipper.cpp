#include "skeletons/Clipper.h"

#include <algorithm>
#include <array>
#include <optional>

namespace Plotvane::Skeletons {
namespace {

/// Positive if the path from `a` via `b` to `c` turns left, negative if it turns right. The absolute value is
/// twice the area of the triangle.
float Orientation(Vec2 a, Vec2 b, Vec2 c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

/// Returns a point of a polygon. The index wraps around.
Vec2 PointAt(const std::vector<Vec2>& points, std::size_t index) {
  return points[index % points.size()];
}

/// Returns the area of a polygon; negative if its points are in clockwise order.
float SignedArea(const std::vector<Vec2>& points) {
  float area = 0;
  for (std::size_t i = 0; i < points.size(); ++i) area += Orientation({}, points[i], PointAt(points, i + 1));
  return area / 2;
}

/// The points must be in counterclockwise order.
bool IsConvex(const std::vector<Vec2>& points) {
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (Orientation(points[i], PointAt(points, i + 1), PointAt(points, i + 2)) < 0) return false;
  }
  return true;
}

using Triangle = std::array<Vec2, 3>;

/// The triangle formed by a corner of a polygon and its two neighbors.
Triangle TriangleAt(const std::vector<Vec2>& polygon, std::size_t corner) {
  return {PointAt(polygon, corner + polygon.size() - 1), polygon[corner], PointAt(polygon, corner + 1)};
}

/// Whether the corner is an ear of the polygon: the triangle at this corner lies inside the polygon and
/// contains no other corner of it. Ear clipping triangulates a polygon by removing one ear after the other.
bool IsEar(const std::vector<Vec2>& polygon, std::size_t corner) {
  const auto [a, b, c] = TriangleAt(polygon, corner);
  if (Orientation(a, b, c) <= 0) return false;
  for (const Vec2 point : polygon) {
    if (point == a || point == b || point == c) continue;
    const bool isInTriangle =
        Orientation(a, b, point) >= 0 && Orientation(b, c, point) >= 0 && Orientation(c, a, point) >= 0;
    if (isInTriangle) return false;
  }
  return true;
}

/// Finds an ear of the polygon. If there is none, because the polygon intersects itself, returns the last
/// corner.
std::size_t FindEar(const std::vector<Vec2>& polygon) {
  std::size_t corner = 0;
  while (corner + 1 < polygon.size() && !IsEar(polygon, corner)) ++corner;
  return corner;
}

/// Joins a convex piece and a triangle at their common edge. Returns no value if they have none, or if the
/// result would be concave.
std::optional<std::vector<Vec2>> Merge(const std::vector<Vec2>& piece, const Triangle& triangle) {
  for (std::size_t i = 0; i < piece.size(); ++i) {
    for (std::size_t side = 0; side < 3; ++side) {
      // The piece and the triangle are both counterclockwise, so they traverse a shared edge in opposite
      // directions.
      const bool isShared = piece[i] == triangle[(side + 1) % 3] && PointAt(piece, i + 1) == triangle[side];
      if (!isShared) continue;
      std::vector<Vec2> merged = piece;
      merged.insert(merged.begin() + static_cast<long>(i) + 1, triangle[(side + 2) % 3]);
      if (!IsConvex(merged)) return std::nullopt;
      return merged;
    }
  }
  return std::nullopt;
}

/// Merges the triangle into one of the convex pieces if possible. Otherwise, adds it as a new piece.
void AddTriangle(std::vector<std::vector<Vec2>>& pieces, const Triangle& triangle) {
  for (std::vector<Vec2>& piece : pieces) {
    if (auto merged = Merge(piece, triangle)) {
      piece = std::move(*merged);
      return;
    }
  }
  pieces.emplace_back(triangle.begin(), triangle.end());
}

/// Returns the vertex between `a` (`fraction` 0) and `b` (`fraction` 1). All vertices of a triangle have the
/// same color, so colors aren't interpolated.
Vertex Interpolate(const Vertex& a, const Vertex& b, float fraction) {
  Vertex vertex = a;
  vertex.position = a.position + (b.position - a.position) * fraction;
  vertex.uv = a.uv + (b.uv - a.uv) * fraction;
  return vertex;
}

}  // namespace

// Sets the polygon to which triangles are clipped, and splits it into convex pieces, because `ClipTriangle`
// requires them. Uses ear clipping: cut off triangles until the remaining polygon is convex. Merging these
// triangles where possible results in fewer pieces, and thus in fewer visible seams.
void Clipper::SetPolygon(std::span<const Vec2> points) {
  pieces.clear();
  std::vector<Vec2> remaining(points.begin(), points.end());
  if (SignedArea(remaining) < 0) std::ranges::reverse(remaining);
  while (remaining.size() > 3 && !IsConvex(remaining)) {
    const std::size_t ear = FindEar(remaining);
    AddTriangle(pieces, TriangleAt(remaining, ear));
    remaining.erase(remaining.begin() + static_cast<long>(ear));
  }
  pieces.push_back(std::move(remaining));
}

// The Sutherland-Hodgman algorithm: clip the triangle to each edge of the convex piece in turn.
void Clipper::ClipTriangle(const Vertex (&triangle)[3], const ConvexPiece& convexPiece) {
  clippedVertices.assign(std::begin(triangle), std::end(triangle));
  for (std::size_t i = 0; i < convexPiece.size() && !clippedVertices.empty(); ++i)
    ClipToLeftOfLine(convexPiece[i], PointAt(convexPiece, i + 1));
}

// Cuts off the part of a polygon that lies to the right of a line (one step of the Sutherland-Hodgman
// algorithm): keeps the vertices to the left of the line, and adds a vertex wherever an edge of the polygon
// crosses the line.
void Clipper::ClipToLeftOfLine(Vec2 lineStart, Vec2 lineEnd) {
  remainingVertices.clear();
  for (std::size_t i = 0; i < clippedVertices.size(); ++i) {
    const Vertex& vertex = clippedVertices[i];
    const Vertex& next = clippedVertices[(i + 1) % clippedVertices.size()];
    // These values are proportional to the distance from the line, and positive on its left side.
    const float distance = Orientation(lineStart, lineEnd, vertex.position);
    const float nextDistance = Orientation(lineStart, lineEnd, next.position);
    const bool isInside = distance >= 0, isNextInside = nextDistance >= 0;
    if (isInside) remainingVertices.push_back(vertex);
    const bool crossesLine = isInside != isNextInside;
    if (crossesLine) {
      const float crossing = distance / (distance - nextDistance);
      remainingVertices.push_back(Interpolate(vertex, next, crossing));
    }
  }
  std::swap(clippedVertices, remainingVertices);
}

}  // namespace Plotvane::Skeletons
