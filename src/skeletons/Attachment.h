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
  /// Whether the texture needs mipmaps, for characters that are drawn small.
  bool hasMipmaps = false;
  TexturePtr texture;
};

/// Attaches a vertex to a bone (skinning).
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

  std::size_t PointCount() const {
    return influenceCounts.empty() ? influences.size() : influenceCounts.size();
  }
};

/// The content of a slot.
struct Attachment {
  /// `Mesh` is the only visible kind. A plain image is a mesh with four vertices.
  enum class Kind { Mesh, Clipping, Path };

  std::string name;
  Kind kind = Kind::Mesh;
  /// Linked meshes share their shape.
  std::shared_ptr<const Shape> shape;
  /// Identifies the attachment in animations that deform it. Negative if there are none.
  int deformId = -1;

  // Only for meshes.

  /// The atlas page with the image.
  std::shared_ptr<const Page> page;
  /// Texture coordinates of each vertex; (0, 0) is the lower left corner of the page.
  std::vector<Vec2> uvs;
  Color color;

  // Only for clipping polygons, which clip the slots that are drawn after their own slot.

  /// Index of the last slot that is clipped. If it is negative, all later slots are clipped.
  int lastClipped = -1;

  // Only for paths. Their vertices come in groups of three: a control point, a point on the curve, and the
  // next control point.

  bool isClosed = false;
  /// Whether distances along the path are measured in the current pose. If not, they are based on `lengths`,
  /// which were measured in the setup pose.
  bool hasConstantSpeed = true;
  /// For each curve, the distance along the path from its start to the end of the curve, in the setup pose.
  std::vector<float> lengths;
};
using AttachmentPtr = std::shared_ptr<const Attachment>;

}  // namespace Plotvane::Skeletons
