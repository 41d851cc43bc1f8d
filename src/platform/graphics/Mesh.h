#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/graphics/Geometry.h"

namespace Plotvane {

struct Vertex {
  Vec2 position;
  /// (0, 0) is the lower left corner of the picture.
  Vec2 uv;
  Color color;
  /// Free for the shader; see there.
  Vec4 extra;
  Vec4 extra2;
};

/// Triangles in memory, for whoever keeps shapes from frame to frame.
struct Mesh {
  std::vector<Vertex> vertices;
  std::vector<std::uint16_t> indices;
};

/// The corners of a rectangle: lower left, lower right, upper left, upper right.
std::array<Vertex, 4> QuadCorners(const Rect& position, const Rect& uv = {0, 0, 1, 1},
                                  const Color& color = {});
constexpr std::array<std::uint16_t, 6> QuadIndices{0, 2, 1, 2, 3, 1};

void AddQuad(Mesh& mesh, const Rect& position, const Rect& uv = {0, 0, 1, 1}, const Color& color = {});

/// How the "UI" shader shapes a rectangle, in the units of the rectangle.
struct BoxShape {
  float radius = 0;
  /// Above 0, only a rim of that width is drawn.
  float border = 0;
  /// Width of the edge's fading, for shadows; 0 for a crisp edge.
  float softness = 0;
};

/// Adds a rectangle that the "UI" shader shapes.
void AddBox(Mesh& mesh, const Rect& position, const BoxShape& shape, const Rect& uv = {0, 0, 1, 1},
            const Color& color = {});

}  // namespace Plotvane
