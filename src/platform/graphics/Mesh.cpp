#include "platform/graphics/Mesh.h"

namespace Plotvane {

std::array<Vertex, 4> QuadVertices(const Rect& position, const Rect& uv, const Color& color) {
  return {{{{position.x, position.y}, {uv.x, uv.y}, color},
           {{position.Right(), position.y}, {uv.Right(), uv.y}, color},
           {{position.x, position.Top()}, {uv.x, uv.Top()}, color},
           {{position.Right(), position.Top()}, {uv.Right(), uv.Top()}, color}}};
}

void AddQuad(Mesh& mesh, const Rect& position, const Rect& uv, const Color& color) {
  const std::size_t firstVertex = mesh.vertices.size();
  const auto vertices = QuadVertices(position, uv, color);
  mesh.vertices.insert(mesh.vertices.end(), vertices.begin(), vertices.end());
  AppendTriangles(mesh.indices, QuadIndices, firstVertex);
}

// Adds a rectangle with rounded corners, a border or a soft edge. The "UI" shader computes these for each
// pixel from the additional vertex attributes.
void AddBox(Mesh& mesh, const Rect& position, const BoxShape& shape, const Rect& uv, const Color& color) {
  AddQuad(mesh, position, uv, color);
  const float halfWidth = position.width / 2, halfHeight = position.height / 2;
  constexpr int VertexCount = 4;
  Vertex* const vertices = &mesh.vertices[mesh.vertices.size() - VertexCount];
  for (int i = 0; i < VertexCount; ++i) {
    // `QuadVertices` returns lower left, lower right, upper left, upper right.
    const bool isRight = i % 2 == 1, isUpper = i / 2 == 1;
    const Vec2 fromCenter{isRight ? halfWidth : -halfWidth, isUpper ? halfHeight : -halfHeight};
    vertices[i].extra = {fromCenter.x, fromCenter.y, halfWidth, halfHeight};
    vertices[i].extra2 = {shape.radius, shape.border, shape.softness, 0};
  }
}

}  // namespace Plotvane
