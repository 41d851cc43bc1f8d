#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/graphics/Geometry.h"
#include "platform/graphics/Material.h"
#include "platform/graphics/Mesh.h"

namespace Plotvane {

class Graphics;
class ShaderProgram;

/// One order to the graphics device, with everything it needs.
struct DrawCall {
  RenderTargetPtr target;
  /// In pixels of the target. What lies outside stays as it is.
  Rect clip;
  /// What it may change within the clip.
  Rect bounds;
  /// Without one, the clip is filled with `color`.
  const ShaderProgram* program = nullptr;
  Color color;
  Material material;
  TexturePtr texture;
  /// For programs that place the vertices themselves. For all others these are in place, from -1 to 1.
  Affine transform;
  std::vector<Vertex> vertices;
  std::vector<std::uint16_t> indices;
  /// Nothing is left of what the target held.
  bool replacesAll = false;

  /// Draws within these parts of the target, which don't overlap.
  void Run(Graphics& graphics, std::span<const Rect> parts) const;
  /// Where a place from -1 to 1 lies, as far as it is in the clip.
  Rect PixelsOf(const Rect& place) const;

 private:
  void Prepare(Graphics& graphics) const;
};

}  // namespace Plotvane
