#include "platform/graphics/Mesh.h"

namespace Plotvane {

void AddQuad(Mesh& mesh, const Rect& position, const Rect& uv, const Color& color) {
  const auto first = static_cast<std::uint16_t>(mesh.vertices.size());
  mesh.vertices.push_back({{position.x, position.y}, {uv.x, uv.y}, color});
  mesh.vertices.push_back({{position.Right(), position.y}, {uv.Right(), uv.y}, color});
  mesh.vertices.push_back({{position.x, position.Top()}, {uv.x, uv.Top()}, color});
  mesh.vertices.push_back({{position.Right(), position.Top()}, {uv.Right(), uv.Top()}, color});
  for (const int corner : {0, 2, 1, 2, 3, 1}) {
    mesh.indices.push_back(static_cast<std::uint16_t>(first + corner));
  }
}

void AddBox(Mesh& mesh, const Rect& position, const BoxShape& shape, const Rect& uv, const Color& color) {
  AddQuad(mesh, position, uv, color);
  const float halfWidth = position.width / 2, halfHeight = position.height / 2;
  Vertex* corners = &mesh.vertices[mesh.vertices.size() - 4];
  for (int i = 0; i < 4; ++i) {
    corners[i].extra = {i % 2 ? halfWidth : -halfWidth, i / 2 ? halfHeight : -halfHeight, halfWidth,
                        halfHeight};
    corners[i].extra2 = {shape.radius, shape.border, shape.softness, 0};
  }
}

}  // namespace Plotvane
