#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

struct Vertex {
  Vec2 position;
  /// Texture coordinates; (0, 0) is the lower left corner of the image.
  Vec2 uv;
  Color color;
  // Additional attributes. Their meaning is documented in the shader that reads them.
  Vec4 extra;
  Vec4 extra2;
};

/// Indexed triangles in main memory.
struct Mesh {
  std::vector<Vertex> vertices;
  std::vector<std::uint16_t> indices;
};

/// Appends triangles to the indices of a mesh. The indices in `triangles` are relative to `firstVertex`.
inline void AppendTriangles(std::vector<std::uint16_t>& indices, std::span<const std::uint16_t> triangles,
                            std::size_t firstVertex) {
  const std::size_t firstIndex = indices.size();
  indices.insert(indices.end(), triangles.begin(), triangles.end());
  for (std::uint16_t& index : std::span(indices).subspan(firstIndex))
    index = static_cast<std::uint16_t>(index + firstVertex);
}

/// Returns the vertices of a rectangle: lower left, lower right, upper left, upper right.
std::array<Vertex, 4> QuadVertices(const Rect& position, const Rect& uv = {0, 0, 1, 1},
                                   const Color& color = {});
/// The two triangles between the vertices that `QuadVertices` returns.
constexpr std::array<std::uint16_t, 6> QuadIndices{0, 2, 1, 2, 3, 1};

void AddQuad(Mesh& mesh, const Rect& position, const Rect& uv = {0, 0, 1, 1}, const Color& color = {});

/// How the "UI" shader draws a rectangle. All lengths have the same unit as the rectangle.
struct BoxShape {
  /// Corner radius.
  float radius = 0;
  /// Width of the border. If it's 0, the whole rectangle is filled; otherwise only the border is drawn.
  float border = 0;
  /// Distance over which the edge fades out, for shadows; 0 for a sharp edge.
  float softness = 0;
};

/// Adds a rectangle that has a `BoxShape`, such as rounded corners. Only the "UI" shader can draw it.
void AddBox(Mesh& mesh, const Rect& position, const BoxShape& shape, const Rect& uv = {0, 0, 1, 1},
            const Color& color = {});

}  // namespace Plotvane
