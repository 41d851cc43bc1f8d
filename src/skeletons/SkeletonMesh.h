#pragma once

#include <optional>
#include <vector>

#include "platform/graphics/Painter.h"
#include "skeletons/Clipper.h"
#include "skeletons/Skeleton.h"

namespace Plotvane::Skeletons {

/// The materials that draw skeletons: one for each blend mode, with and without premultiplied alpha. All have
/// the same tint.
class SkeletonMaterials {
 public:
  explicit SkeletonMaterials(const ShaderPtr& shader);

  /// The alpha of the color makes the skeleton transparent. `saturation`: 0 for gray, 1 for the original
  /// colors.
  void SetTint(const Color& color, float saturation);
  const Material& Find(BlendMode blend, bool isPremultiplied) const {
    return materials[2 * static_cast<std::size_t>(blend) + (isPremultiplied ? 1 : 0)];
  }

 private:
  std::vector<Material> materials;
};

/// The triangles of one or more skeletons. Neighboring slots with the same atlas page and blend mode share a
/// draw call. Reuse the object across frames to avoid allocations.
class SkeletonMesh {
 public:
  void Clear();
  /// Adds all visible slots, posed as of the skeleton's last `Update`. `transform`: from skeleton space to
  /// mesh space.
  void Add(const Skeleton& skeleton, const Affine& transform = {}, const Color& tint = {});
  /// Adds a single slot, without clipping it.
  void AddSlot(const Skeleton& skeleton, int slot, const Affine& transform = {}, const Color& tint = {});

  /// Returns the bounding box, or no value if the mesh is empty.
  std::optional<Rect> Bounds() const;
  void Draw(Painter& painter, const SkeletonMaterials& materials, const Affine& toWorld) const;

 private:
  /// A range of triangles that share a draw call. It ends where the next batch begins.
  struct Batch {
    std::shared_ptr<const Page> page;
    BlendMode blend;
    std::size_t firstVertex, firstIndex;
  };
  void SetClippingPolygon(const Skeleton& skeleton, int slot, const Affine& transform);
  void AddTriangles(std::span<const Vertex> newVertices, std::span<const std::uint16_t> triangles,
                    const std::shared_ptr<const Page>& page, BlendMode blend);

  std::vector<Batch> batches;
  std::vector<Vertex> vertices;
  /// Relative to the first vertex of their batch.
  std::vector<std::uint16_t> indices;

  Clipper clipper;
  std::vector<Vertex> slotVertices;
  std::vector<Vec2> clippingPolygon;
  std::vector<std::uint16_t> fanIndices;
};

}  // namespace Plotvane::Skeletons
