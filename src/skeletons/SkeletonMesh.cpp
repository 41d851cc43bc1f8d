#include "skeletons/SkeletonMesh.h"

#include <algorithm>

#include "skeletons/TransformPoints.h"

namespace Plotvane::Skeletons {
namespace {

/// The vertex indices have 16 bits, so they can't refer to more vertices.
constexpr std::size_t MaxVerticesPerBatch = 65'536;

/// Returns the blend factors of a blend mode. The shader outputs premultiplied alpha.
BlendState BlendStateOf(BlendMode mode) {
  switch (mode) {
    case BlendMode::Additive:
      return {BlendFactor::One, BlendFactor::One};
    case BlendMode::Multiply:
      return {BlendFactor::DestinationColor, BlendFactor::OneMinusSourceAlpha};
    case BlendMode::Screen:
      return {BlendFactor::One, BlendFactor::OneMinusSourceColor};
    case BlendMode::Normal:
      break;
  }
  return BlendState::Premultiplied();
}

/// Whether the slot contains a clipping polygon instead of an image.
bool HasClippingPolygon(const Skeleton& skeleton, int slot) {
  const Attachment* attachment = skeleton.pose.slots[slot].attachment;
  const bool isClipping = attachment && attachment->kind == Attachment::Kind::Clipping;
  return isClipping && skeleton.IsBoneActive(skeleton.GetModel().slots[slot].bone);
}

}  // namespace

SkeletonMaterials::SkeletonMaterials(const ShaderPtr& shader) {
  for (const BlendMode mode :
       {BlendMode::Normal, BlendMode::Additive, BlendMode::Multiply, BlendMode::Screen}) {
    materials.emplace_back(shader, BlendStateOf(mode));
    materials.emplace_back(shader, BlendStateOf(mode)).SetKeyword("PREMULTIPLIED");
  }
}

void SkeletonMaterials::SetTint(const Color& color, float saturation) {
  for (Material& material : materials) material.SetTint(color, saturation);
}

void SkeletonMesh::Clear() {
  batches.clear();
  vertices.clear();
  indices.clear();
}

// Adds the images of all slots to the mesh, from back to front. A slot can contain a clipping polygon instead
// of an image. The polygon clips the images of the following slots, up to and including the slot
// `lastClipped`.
void SkeletonMesh::Add(const Skeleton& skeleton, const Affine& transform, const Color& tint) {
  const Pose& pose = skeleton.pose;
  int lastClipped = -1;
  for (std::size_t i = 0; i < pose.slots.size(); ++i) {
    const int slot = pose.SlotAtDrawIndex(i);
    if (!HasClippingPolygon(skeleton, slot)) {
      AddSlot(skeleton, slot, transform, tint);
    } else if (!clipper.IsActive()) {
      // Clipping polygons can't be nested. While one is active, all others are ignored.
      SetClippingPolygon(skeleton, slot, transform);
      lastClipped = pose.slots[slot].attachment->lastClipped;
    }
    if (slot == lastClipped) clipper.Clear();
  }
  clipper.Clear();
}

void SkeletonMesh::SetClippingPolygon(const Skeleton& skeleton, int slot, const Affine& transform) {
  const SlotPose& pose = skeleton.pose.slots[slot];
  clippingPolygon.clear();
  TransformPoints(*pose.attachment->shape, pose.deform, skeleton.BoneTransforms(),
                  [&](Vec2 point) { clippingPolygon.push_back(transform.Apply(point)); });
  clipper.SetPolygon(clippingPolygon);
}

// Adds the triangles of a slot's image to the mesh. If a clipping polygon is active, clips them to it.
void SkeletonMesh::AddSlot(const Skeleton& skeleton, int slot, const Affine& transform, const Color& tint) {
  const SlotPose& pose = skeleton.pose.slots[slot];
  const Slot& modelSlot = skeleton.GetModel().slots[slot];
  const Attachment* attachment = pose.attachment;
  const bool isMesh = attachment && attachment->kind == Attachment::Kind::Mesh && attachment->page;
  if (!isMesh || !skeleton.IsBoneActive(modelSlot.bone)) return;
  const Color color = Color{pose.r, pose.g, pose.b, pose.a} * attachment->color * tint;
  if (color.a <= 0) return;

  ComputeSlotVertices(skeleton, pose, transform, color);
  const std::vector<std::uint16_t>& triangles = attachment->shape->triangles;
  if (clipper.IsActive()) {
    AddClippedTriangles(triangles, attachment->page, modelSlot.blend);
  } else {
    AddTriangles(slotVertices, triangles, attachment->page, modelSlot.blend);
  }
}

// Computes the vertices of a slot's image in the current pose of the skeleton.
void SkeletonMesh::ComputeSlotVertices(const Skeleton& skeleton, const SlotPose& pose,
                                       const Affine& transform, const Color& color) {
  const Attachment& attachment = *pose.attachment;
  // The shader expects the dark color of the two-color tint in `extra`.
  const Vec4 darkColor{pose.darkR, pose.darkG, pose.darkB, 0};
  slotVertices.clear();
  std::size_t vertex = 0;
  TransformPoints(*attachment.shape, pose.deform, skeleton.BoneTransforms(), [&](Vec2 point) {
    const Vec2 uv = attachment.uvs[vertex];
    slotVertices.push_back(
        {.position = transform.Apply(point), .uv = uv, .color = color, .extra = darkColor});
    ++vertex;
  });
}

void SkeletonMesh::AddClippedTriangles(std::span<const std::uint16_t> triangles,
                                       const std::shared_ptr<const Page>& page, BlendMode blend) {
  clipper.Clip(slotVertices, triangles, [&](std::span<const Vertex> polygon) {
    // Split the convex polygon into triangles that share its first vertex (a triangle fan).
    fanIndices.clear();
    for (std::uint16_t i = 2; i < polygon.size(); ++i)
      fanIndices.insert(fanIndices.end(), {0, static_cast<std::uint16_t>(i - 1), i});
    AddTriangles(polygon, fanIndices, page, blend);
  });
}

// Adds triangles to the last batch, a group of triangles that share a draw call. Begins a new batch if the
// last one has a different texture or blend mode, or is full.
void SkeletonMesh::AddTriangles(std::span<const Vertex> newVertices, std::span<const std::uint16_t> triangles,
                                const std::shared_ptr<const Page>& page, BlendMode blend) {
  const bool fitsLastBatch =
      !batches.empty() && batches.back().page == page && batches.back().blend == blend &&
      vertices.size() - batches.back().firstVertex + newVertices.size() <= MaxVerticesPerBatch;
  if (!fitsLastBatch) batches.push_back({page, blend, vertices.size(), indices.size()});
  const std::size_t baseIndex = vertices.size() - batches.back().firstVertex;
  vertices.insert(vertices.end(), newVertices.begin(), newVertices.end());
  AppendTriangles(indices, triangles, baseIndex);
}

std::optional<Rect> SkeletonMesh::Bounds() const {
  if (vertices.empty()) return std::nullopt;
  Vec2 min = vertices[0].position, max = min;
  for (const Vertex& vertex : vertices) {
    min = {std::min(min.x, vertex.position.x), std::min(min.y, vertex.position.y)};
    max = {std::max(max.x, vertex.position.x), std::max(max.y, vertex.position.y)};
  }
  return Rect{min.x, min.y, max.x - min.x, max.y - min.y};
}

// Draws the batches, each with its own texture and blend mode. A batch ends where the next one begins.
void SkeletonMesh::Draw(Painter& painter, const SkeletonMaterials& materials, const Affine& toWorld) const {
  for (std::size_t i = 0; i < batches.size(); ++i) {
    const Batch& batch = batches[i];
    const bool isLast = i + 1 == batches.size();
    const std::size_t endVertex = isLast ? vertices.size() : batches[i + 1].firstVertex;
    const std::size_t endIndex = isLast ? indices.size() : batches[i + 1].firstIndex;
    painter.Draw(materials.Find(batch.blend, batch.page->isPremultiplied), batch.page->texture, toWorld,
                 std::span(vertices).subspan(batch.firstVertex, endVertex - batch.firstVertex),
                 std::span(indices).subspan(batch.firstIndex, endIndex - batch.firstIndex));
  }
}

}  // namespace Plotvane::Skeletons
