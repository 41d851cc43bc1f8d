#include "skeletons/SkeletonMesh.h"

#include <algorithm>
#include <cmath>

#include "skeletons/TransformPoints.h"

namespace Plotvane::Skeletons {
namespace {

/// The vertex indices have 16 bits, so they can't refer to more vertices.
constexpr std::size_t MaxVerticesPerBatch = 65'536;

/// Returns the blend factors of a blend mode, for premultiplied alpha: that is what the shader outputs.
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

}  // namespace

SkeletonMaterials::SkeletonMaterials(const ShaderPtr& shader) {
  for (const BlendMode mode :
       {BlendMode::Normal, BlendMode::Additive, BlendMode::Multiply, BlendMode::Screen}) {
    materials.emplace_back(shader, BlendStateOf(mode));
    materials.emplace_back(shader, BlendStateOf(mode)).SetKeyword("PREMULTIPLIED");
  }
}

void SkeletonMaterials::SetTint(const Color& color, float saturation) {
  for (Material& material : materials) {
    material.Set("_Color", color);
    material.Set("_Saturation", saturation);
    material.SetKeyword("SATURATION", std::abs(saturation - 1) > 0.001F);
  }
}

void SkeletonMesh::Clear() {
  batches.clear();
  vertices.clear();
  indices.clear();
}

// A slot can contain a clipping polygon instead of an image. It clips all slots that are drawn after it, up
// to the attachment's `lastClipped`.
void SkeletonMesh::Add(const Skeleton& skeleton, const Affine& transform, const Color& tint) {
  const std::vector<std::uint16_t>* order = skeleton.pose.drawOrder;
  int lastClipped = -1;
  for (std::size_t i = 0; i < skeleton.pose.slots.size(); ++i) {
    const int slot = order ? (*order)[i] : static_cast<int>(i);
    const Attachment* attachment = skeleton.pose.slots[slot].attachment;
    const bool isClipping = attachment && attachment->kind == Attachment::Kind::Clipping;
    // Clipping polygons can't be nested: one within the range of another is ignored.
    if (isClipping && !clipper.IsActive() && skeleton.IsBoneActive(skeleton.GetModel().slots[slot].bone)) {
      SetClippingPolygon(skeleton, slot, transform);
      lastClipped = attachment->lastClipped;
    } else {
      AddSlot(skeleton, slot, transform, tint);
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

// Computes the vertices of the slot's image, clips them if a clipping polygon is active, and adds the
// triangles.
void SkeletonMesh::AddSlot(const Skeleton& skeleton, int slot, const Affine& transform, const Color& tint) {
  const SlotPose& pose = skeleton.pose.slots[slot];
  const Slot& modelSlot = skeleton.GetModel().slots[slot];
  const Attachment* attachment = pose.attachment;
  const bool isMesh = attachment && attachment->kind == Attachment::Kind::Mesh && attachment->page;
  if (!isMesh || !skeleton.IsBoneActive(modelSlot.bone)) return;
  const Color color = Color{pose.r, pose.g, pose.b, pose.a} * attachment->color * tint;
  if (color.a <= 0) return;

  // All vertices have the same colors. The shader expects the dark color in `extra`.
  const Vertex prototype{.color = color, .extra = {pose.darkR, pose.darkG, pose.darkB, 0}};
  slotVertices.clear();
  TransformPoints(*attachment->shape, pose.deform, skeleton.BoneTransforms(), [&](Vec2 point) {
    Vertex& vertex = slotVertices.emplace_back(prototype);
    vertex.position = transform.Apply(point);
    vertex.uv = attachment->uvs[slotVertices.size() - 1];
  });

  const std::vector<std::uint16_t>& triangles = attachment->shape->triangles;
  if (!clipper.IsActive()) return AddTriangles(slotVertices, triangles, attachment->page, modelSlot.blend);
  clipper.Clip(slotVertices, triangles, [&](std::span<const Vertex> corners) {
    // Split the convex polygon into triangles that share its first corner (a triangle fan).
    fanIndices.clear();
    for (std::uint16_t i = 2; i < corners.size(); ++i)
      fanIndices.insert(fanIndices.end(), {0, static_cast<std::uint16_t>(i - 1), i});
    AddTriangles(corners, fanIndices, attachment->page, modelSlot.blend);
  });
}

// Appends triangles to the last batch. Begins a new batch if the last one has a different atlas page or blend
// mode, or is full.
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
