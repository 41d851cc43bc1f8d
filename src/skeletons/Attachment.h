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
  /// Whether the image's colors are already multiplied by their alpha.
  bool isPremultiplied = false;
  FilterMode filter = FilterMode::Bilinear;
  WrapMode wrap = WrapMode::Clamp;
  /// Whether the texture needs mipmaps, for characters that are drawn small.
  bool hasMipmaps = false;
  TexturePtr texture;
};

/// Attaches a point of a shape to a bone (skinning).
struct Influence {
  int bone = 0;
  /// How much this bone contributes to the position of the point.
  float weight = 1;
  /// The point in the coordinates of the bone.
  Vec2 position;
};

/// Points that move with bones, and the triangles between them.
struct Shape {
  /// The influences of the first point, followed by those of the second point, and so on.
  std::vector<Influence> influences;
  /// The number of influences of each point. Empty if every point has exactly one.
  std::vector<std::uint16_t> influenceCounts;
  std::vector<std::uint16_t> triangles;

  std::size_t PointCount() const {
    return influenceCounts.empty() ? influences.size() : influenceCounts.size();
  }
};

/// Something that a slot can contain.
struct Attachment {
  /// `Mesh` is the only visible kind. A plain image is a mesh with four points.
  enum class Kind { Mesh, Clipping, Path };

  std::string name;
  Kind kind = Kind::Mesh;
  /// Linked meshes share their shape.
  std::shared_ptr<const Shape> shape;
  /// Animations refer to the attachment by this id when they move single points. Below 0 if none does.
  int deformId = -1;

  // Only for meshes: the atlas page with the image.
  std::shared_ptr<const Page> page;
  /// Texture coordinates of each point; (0, 0) is the lower left corner of the page.
  std::vector<Vec2> uvs;
  Color color;

  // Only for clipping polygons, which hide what lies outside of them in the slots that are drawn after their
  // own: the index of the last slot that is clipped. Below 0, all later slots are.
  int lastClipped = -1;

  // For a path. Its points come in groups of three: a control point, the point on the curve, and the control
  // point after it.
  bool isClosed = false;
  /// Whether distances on the path are measured along its current shape. Otherwise, they are measured with
  /// `lengths`, which belong to the setup pose.
  bool hasConstantSpeed = true;
  /// For each curve, the length from the start of the path to the end of the curve, in the setup pose.
  std::vector<float> lengths;
};
using AttachmentPtr = std::shared_ptr<const Attachment>;

}  // namespace Plotvane::Skeletons
