#include "platform/graphics/Mesh.h"

namespace Plotvane {

std::array<Vertex, 4> QuadCorners(const Rect& position, const Rect& uv, const Color& color) {
  return {{{{position.x, position.y}, {uv.x, uv.y}, color},
           {{position.Right(), position.y}, {uv.Right(), uv.y}, color},
           {{position.x, position.Top()}, {uv.x, uv.Top()}, color},
           {{position.Right(), position.Top()}, {uv.Right(), uv.Top()}, color}}};
}

void AddQuad(Mesh& mesh, const Rect& position, const Rect& uv, const Color& color) {
  const std::size_t firstVertex = mesh.vertices.size();
  const auto corners = QuadCorners(position, uv, color);
  mesh.vertices.insert(mesh.vertices.end(), corners.begin(), corners.end());
  AppendTriangles(mesh.indices, QuadIndices, firstVertex);
}

void AddBox(Mesh& mesh, const Rect& position, const BoxShape& shape, const Rect& uv, const Color& color) {
  AddQuad(mesh, position, uv, color);
  const float halfWidth = position.width / 2, halfHeight = position.height / 2;
  constexpr int CornerCount = 4;
  Vertex* const corners = &mesh.vertices[mesh.vertices.size() - CornerCount];
  for (int i = 0; i < CornerCount; ++i) {
    // `QuadCorners` returns lower left, lower right, upper left, upper right.
    const bool isRight = i % 2 == 1, isUpper = i / 2 == 1;
    const Vec2 fromCenter{isRight ? halfWidth : -halfWidth, isUpper ? halfHeight : -halfHeight};
    corners[i].extra = {fromCenter.x, fromCenter.y, halfWidth, halfHeight};
    corners[i].extra2 = {shape.radius, shape.border, shape.softness, 0};
  }
}

}  // namespace Plotvane
