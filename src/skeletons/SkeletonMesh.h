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

  /// Multiplies the color of skeletons; an alpha below 1 makes them translucent. `saturation`: 0 for gray, 1
  /// for the original colors.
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
  /// Adds the images of all visible slots, in the pose that the skeleton's last `Update` computed.
  /// `transform` converts from skeleton space to mesh space.
  void Add(const Skeleton& skeleton, const Affine& transform = {}, const Color& tint = {});
  /// Adds the image of a single slot. Ignores clipping polygons of other slots.
  void AddSlot(const Skeleton& skeleton, int slot, const Affine& transform = {}, const Color& tint = {});

  /// Returns the bounding box of all triangles, or no value if the mesh is empty.
  std::optional<Rect> Bounds() const;
  void Draw(Painter& painter, const SkeletonMaterials& materials, const Affine& toWorld) const;

 private:
  /// Consecutive triangles that share a draw call. A batch ends where the next one begins.
  struct Batch {
    std::shared_ptr<const Page> page;
    BlendMode blend;
    std::size_t firstVertex, firstIndex;
  };
  void SetClippingPolygon(const Skeleton& skeleton, int slot, const Affine& transform);
  /// Computes the vertices of the slot's mesh and stores them in `slotVertices`.
  void ComputeSlotVertices(const Skeleton& skeleton, const SlotPose& pose, const Affine& transform,
                           const Color& color);
  /// Adds the parts of the triangles that lie inside the clipping polygon. `triangles`: indices of
  /// `slotVertices`.
  void AddClippedTriangles(std::span<const std::uint16_t> triangles, const std::shared_ptr<const Page>& page,
                           BlendMode blend);
  void AddTriangles(std::span<const Vertex> newVertices, std::span<const std::uint16_t> triangles,
                    const std::shared_ptr<const Page>& page, BlendMode blend);

  std::vector<Batch> batches;
  std::vector<Vertex> vertices;
  /// The vertex indices of the triangles, relative to the first vertex of their batch.
  std::vector<std::uint16_t> indices;

  Clipper clipper;
  std::vector<Vertex> slotVertices;
  std::vector<Vec2> clippingPolygon;
  std::vector<std::uint16_t> fanIndices;
};

}  // namespace Plotvane::Skeletons
