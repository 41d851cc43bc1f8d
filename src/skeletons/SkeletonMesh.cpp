#include "skeletons/SkeletonMesh.h"

#include <algorithm>
#include <cmath>

#include "skeletons/TransformPoints.h"

namespace Plotvane::Skeletons {
namespace {

constexpr std::size_t MostVertices = 65'536;  // of what a 16-bit index reaches

/// Colours come out of the shader multiplied by their alpha.
BlendState StateOf(BlendMode mode) {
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
    materials.emplace_back(shader, StateOf(mode));
    materials.emplace_back(shader, StateOf(mode)).SetKeyword("PREMULTIPLIED");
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
  parts.clear();
  vertices.clear();
  indices.clear();
}

void SkeletonMesh::Add(const Skeleton& skeleton, const Affine& placed, const Color& tint) {
  const std::vector<std::uint16_t>* order = skeleton.pose.drawOrder;
  int lastClipped = -1;
  for (std::size_t i = 0; i < skeleton.pose.slots.size(); ++i) {
    const int slot = order ? (*order)[i] : static_cast<int>(i);
    const Attachment* shown = skeleton.pose.slots[slot].attachment;
    if (shown && shown->kind == Attachment::Kind::Clipping && !clipper.IsActive() &&
        skeleton.IsBoneActive(skeleton.GetModel().slots[slot].bone)) {
      polygon.clear();
      TransformPoints(*shown->shape, skeleton.pose.slots[slot].deform, skeleton.BoneTransforms(),
                      [&](Vec2 point) { polygon.push_back(placed.Apply(point)); });
      clipper.SetPolygon(polygon);
      lastClipped = shown->lastClipped;
    } else {
      AddSlot(skeleton, slot, placed, tint);
    }
    if (slot == lastClipped) clipper.Clear();
  }
  clipper.Clear();
}

void SkeletonMesh::AddSlot(const Skeleton& skeleton, int slot, const Affine& placed, const Color& tint) {
  const SlotPose& pose = skeleton.pose.slots[slot];
  const Slot& model = skeleton.GetModel().slots[slot];
  const Attachment* shown = pose.attachment;
  if (!shown || shown->kind != Attachment::Kind::Picture || !shown->page ||
      !skeleton.IsBoneActive(model.bone))
    return;
  const Color color = Color{pose.r, pose.g, pose.b, pose.a} * shown->color * tint;
  if (color.a <= 0) return;

  const Vertex look{.color = color, .extra = {pose.darkR, pose.darkG, pose.darkB, 0}};
  uncut.clear();
  TransformPoints(*shown->shape, pose.deform, skeleton.BoneTransforms(), [&](Vec2 point) {
    Vertex& vertex = uncut.emplace_back(look);
    vertex.position = placed.Apply(point);
    vertex.uv = shown->uvs[uncut.size() - 1];
  });
  if (!clipper.IsActive()) return AddTriangles(uncut, shown->shape->triangles, shown->page, model.blend);
  clipper.Cut(uncut, shown->shape->triangles, [&](std::span<const Vertex> corners) {
    fan.clear();
    for (std::uint16_t i = 2; i < corners.size(); ++i)
      fan.insert(fan.end(), {0, static_cast<std::uint16_t>(i - 1), i});
    AddTriangles(corners, fan, shown->page, model.blend);
  });
}

void SkeletonMesh::AddTriangles(std::span<const Vertex> corners, std::span<const std::uint16_t> triangles,
                                const std::shared_ptr<const Page>& page, BlendMode blend) {
  const bool joins = !parts.empty() && parts.back().page == page && parts.back().blend == blend &&
                     vertices.size() - parts.back().firstVertex + corners.size() <= MostVertices;
  if (!joins) parts.push_back({page, blend, vertices.size(), indices.size()});
  const std::size_t first = vertices.size() - parts.back().firstVertex;
  vertices.insert(vertices.end(), corners.begin(), corners.end());
  for (const std::uint16_t corner : triangles) indices.push_back(static_cast<std::uint16_t>(first + corner));
}

std::optional<Rect> SkeletonMesh::Bounds() const {
  if (vertices.empty()) return std::nullopt;
  Vec2 low = vertices[0].position, high = low;
  for (const Vertex& vertex : vertices) {
    low = {std::min(low.x, vertex.position.x), std::min(low.y, vertex.position.y)};
    high = {std::max(high.x, vertex.position.x), std::max(high.y, vertex.position.y)};
  }
  return Rect{low.x, low.y, high.x - low.x, high.y - low.y};
}

void SkeletonMesh::Draw(Painter& painter, const SkeletonMaterials& materials, const Affine& toWorld) const {
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const Part& part = parts[i];
    const bool isLast = i + 1 == parts.size();
    const std::size_t endVertex = isLast ? vertices.size() : parts[i + 1].firstVertex;
    const std::size_t endIndex = isLast ? indices.size() : parts[i + 1].firstIndex;
    painter.Draw(materials.Find(part.blend, part.page->isPremultiplied), part.page->texture, toWorld,
                 std::span(vertices).subspan(part.firstVertex, endVertex - part.firstVertex),
                 std::span(indices).subspan(part.firstIndex, endIndex - part.firstIndex));
  }
}

}  // namespace Plotvane::Skeletons
