#pragma once

#include <optional>
#include <vector>

#include "platform/graphics/Painter.h"
#include "skeletons/Clipper.h"
#include "skeletons/Skeleton.h"

namespace Plotvane::Skeletons {

/// The materials that draw skeletons, one for each blend mode. All have the same tint.
class SkeletonMaterials {
 public:
  explicit SkeletonMaterials(const ShaderPtr& shader);

  /// The colour's alpha counts, too: leave it at 1 for a tint alone.
  void SetTint(const Color& color, float saturation);
  const Material& Find(BlendMode blend, bool isPremultiplied) const {
    return materials[2 * static_cast<std::size_t>(blend) + (isPremultiplied ? 1 : 0)];
  }

 private:
  std::vector<Material> materials;
};

/// What skeletons show, as triangles: neighbours on one page with one blend mode are drawn together. Keep it
/// from frame to frame, so that it needs no new memory.
class SkeletonMesh {
 public:
  void Clear();
  /// Adds all that the skeleton shows, as of its last `Update`.
  void Add(const Skeleton& skeleton, const Affine& placed = {}, const Color& tint = {});
  /// Adds what one slot shows. Nothing is clipped between slots that are added one by one.
  void AddSlot(const Skeleton& skeleton, int slot, const Affine& placed = {}, const Color& tint = {});

  /// The box around it; none when nothing is shown.
  std::optional<Rect> Bounds() const;
  void Draw(Painter& painter, const SkeletonMaterials& materials, const Affine& toWorld) const;

 private:
  struct Part {
    std::shared_ptr<const Page> page;
    BlendMode blend;
    std::size_t firstVertex, firstIndex;
  };
  void AddTriangles(std::span<const Vertex> corners, std::span<const std::uint16_t> triangles,
                    const std::shared_ptr<const Page>& page, BlendMode blend);

  std::vector<Part> parts;
  std::vector<Vertex> vertices;
  /// Counted from the first vertex of their part.
  std::vector<std::uint16_t> indices;

  Clipper clipper;
  std::vector<Vertex> uncut;
  std::vector<Vec2> polygon;
  std::vector<std::uint16_t> fan;
};

}  // namespace Plotvane::Skeletons
