#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/graphics/Texture.h"

namespace Plotvane::Skeletons {

/// A picture file that holds the parts of a character.
struct Page {
  std::string name;
  /// Its colours are already multiplied by their alpha.
  bool isPremultiplied = false;
  FilterMode filter = FilterMode::Bilinear;
  WrapMode wrap = WrapMode::Clamp;
  /// Whether the texture needs mipmaps, for characters that are drawn small.
  bool hasMipmaps = false;
  TexturePtr texture;
};

/// A bone's share in the place of a point; the position is the point as the bone sees it.
struct Influence {
  int bone = 0;
  float weight = 1;
  Vec2 position;
};

/// Points that move with bones, and the triangles between them.
struct Shape {
  /// Those of the first point, then those of the second, and so on.
  std::vector<Influence> influences;
  /// How many influences each point has. Empty: one each.
  std::vector<std::uint16_t> influenceCounts;
  std::vector<std::uint16_t> triangles;

  std::size_t PointCount() const {
    return influenceCounts.empty() ? influences.size() : influenceCounts.size();
  }
};

/// What a slot can show. A plain picture is a mesh of four points.
struct Attachment {
  enum class Kind { Picture, Clipping, Path };

  std::string name;
  Kind kind = Kind::Picture;
  /// Linked meshes share it.
  std::shared_ptr<const Shape> shape;
  /// Keys that move single points name this number; below 0, none do.
  int deformId = -1;

  // Picture
  std::shared_ptr<const Page> page;
  /// One for each point; (0, 0) is the lower left corner of the page.
  std::vector<Vec2> uvs;
  Color color;

  // Clipping: a polygon that cuts what its slot's successors show.
  /// The last slot that is cut; below 0, all are.
  int lastClipped = -1;

  // Path: groups of three points, each the handle before, the point itself and the handle behind.
  bool isClosed = false;
  /// Positions on it go by length, not by the number of the curve.
  bool hasConstantSpeed = true;
  /// The length up to the end of each curve, in the pose in which it was drawn.
  std::vector<float> lengths;
};
using AttachmentPtr = std::shared_ptr<const Attachment>;

}  // namespace Plotvane::Skeletons
