#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/graphics/Texture.h"

namespace Plotvane::Skeletons {

/// An atlas page: an image that contains parts of a character.
struct Page {
  std::string name;
  /// Whether the image has premultiplied alpha.
  bool isPremultiplied = false;
  FilterMode filter = FilterMode::Bilinear;
  WrapMode wrap = WrapMode::Clamp;
  /// Whether to generate mipmaps for the texture.
  bool hasMipmaps = false;
  TexturePtr texture;
};

/// The influence of one bone on the position of a vertex (skinning).
struct Influence {
  int bone = 0;
  /// How much this bone contributes to the position of the vertex.
  float weight = 1;
  /// The position of the vertex in bone space.
  Vec2 position;
};

/// Vertices that are attached to bones, and the triangles between them.
struct Shape {
  /// The influences of the first vertex, followed by those of the second vertex, and so on.
  std::vector<Influence> influences;
  /// The number of influences of each vertex. Empty if every vertex has exactly one.
  std::vector<std::uint16_t> influenceCounts;
  std::vector<std::uint16_t> triangles;

  std::size_t VertexCount() const {
    return influenceCounts.empty() ? influences.size() : influenceCounts.size();
  }
};

/// The content of a slot, such as an image, a clipping polygon or a path.
struct Attachment {
  /// `Mesh` is the only visible kind. A plain image is a mesh with four vertices.
  enum class Kind { Mesh, Clipping, Path };

  std::string name;
  Kind kind = Kind::Mesh;
  /// Shared by linked meshes: several meshes with the same vertices, but different images.
  std::shared_ptr<const Shape> shape;
  /// Identifies the attachment in `DeformChannel::deformId`. Negative if no animation deforms it.
  int deformId = -1;

  // Members that only meshes use

  /// The atlas page with the image.
  std::shared_ptr<const Page> page;
  /// Texture coordinates of each vertex; (0, 0) is the lower left corner of the page.
  std::vector<Vec2> uvs;
  Color color;

  // Members that only clipping polygons use. A clipping polygon clips the slots that are drawn after its own
  // slot.

  /// Index of the last slot that the polygon clips; negative to clip all later slots.
  int lastClipped = -1;

  // Members that only paths use. The vertices of a path come in groups of three: a control point, a point on
  // the curve, and the next control point.

  bool isClosed = false;
  /// If true, distances along the path are measured in the current pose. If false, `lengths` is used, which
  /// was measured in the setup pose.
  bool hasConstantSpeed = true;
  /// For each curve of the path, the distance from the start of the path to the end of the curve, in the
  /// setup pose.
  std::vector<float> lengths;
};
using AttachmentPtr = std::shared_ptr<const Attachment>;

}  // namespace Plotvane::Skeletons
