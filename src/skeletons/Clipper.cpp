#include "skeletons/Clipper.h"

#include <algorithm>

namespace Plotvane::Skeletons {
namespace {

/// Above 0 when the way a, b, c turns left.
float Turn(Vec2 a, Vec2 b, Vec2 c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

Vec2 At(const std::vector<Vec2>& points, std::size_t i) {
  return points[i % points.size()];
}

float Area(const std::vector<Vec2>& points) {
  float area = 0;
  for (std::size_t i = 0; i < points.size(); ++i) area += Turn({}, points[i], At(points, i + 1));
  return area / 2;
}

bool IsConvex(const std::vector<Vec2>& points) {
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (Turn(points[i], At(points, i + 1), At(points, i + 2)) < 0) return false;
  }
  return true;
}

/// Whether the corner can be cut off without touching the rest.
bool IsEar(const std::vector<Vec2>& points, std::size_t corner) {
  const std::size_t count = points.size();
  const Vec2 a = points[(corner + count - 1) % count], b = points[corner], c = At(points, corner + 1);
  if (Turn(a, b, c) <= 0) return false;
  return std::ranges::none_of(points, [&](Vec2 p) {
    return p != a && p != b && p != c && Turn(a, b, p) >= 0 && Turn(b, c, p) >= 0 && Turn(c, a, p) >= 0;
  });
}

/// Puts a triangle to a piece that it borders on, as long as that stays convex: fewer cuts, fewer seams.
bool Join(std::vector<Vec2>& piece, const Vec2 (&triangle)[3]) {
  for (std::size_t i = 0; i < piece.size(); ++i) {
    for (int side = 0; side < 3; ++side) {
      if (piece[i] != triangle[(side + 1) % 3] || At(piece, i + 1) != triangle[side]) continue;
      std::vector<Vec2> joined = piece;
      joined.insert(joined.begin() + static_cast<long>(i) + 1, triangle[(side + 2) % 3]);
      if (!IsConvex(joined)) return false;
      piece = std::move(joined);
      return true;
    }
  }
  return false;
}

}  // namespace

void Clipper::SetPolygon(std::span<const Vec2> points) {
  pieces.clear();
  std::vector<Vec2> rest(points.begin(), points.end());
  if (Area(rest) < 0) std::ranges::reverse(rest);
  while (rest.size() > 3 && !IsConvex(rest)) {
    std::size_t ear = 0;
    while (ear + 1 < rest.size() && !IsEar(rest, ear)) ++ear;
    const Vec2 triangle[] = {rest[(ear + rest.size() - 1) % rest.size()], rest[ear], At(rest, ear + 1)};
    if (std::ranges::none_of(pieces, [&](Piece& piece) { return Join(piece, triangle); }))
      pieces.emplace_back(std::begin(triangle), std::end(triangle));
    rest.erase(rest.begin() + static_cast<long>(ear));
  }
  pieces.push_back(std::move(rest));
}

std::span<const Vertex> Clipper::Cut(const Vertex (&triangle)[3], const Piece& piece) {
  corners.assign(std::begin(triangle), std::end(triangle));
  for (std::size_t i = 0; i < piece.size() && !corners.empty(); ++i) {
    const Vec2 from = piece[i], to = At(piece, i + 1);
    kept.clear();
    for (std::size_t j = 0; j < corners.size(); ++j) {
      const Vertex &a = corners[j], &b = corners[(j + 1) % corners.size()];
      const float insideA = Turn(from, to, a.position), insideB = Turn(from, to, b.position);
      if (insideA >= 0) kept.push_back(a);
      if ((insideA >= 0) == (insideB >= 0)) continue;
      const float share = insideA / (insideA - insideB);
      Vertex cut = a;
      cut.position = a.position + (b.position - a.position) * share;
      cut.uv = a.uv + (b.uv - a.uv) * share;
      kept.push_back(cut);
    }
    std::swap(corners, kept);
  }
  return corners;
}

}  // namespace Plotvane::Skeletons
