#include <algorithm>
#include <utility>

#include "skeletons/BoneSpace.h"
#include "skeletons/spine/SpineModelBuilder.h"

namespace Plotvane::Skeletons {
namespace {

/// The maximum number of vertices of all attachments together. Each linked mesh has as many vertices as its
/// parent, so a small malformed file could otherwise exhaust memory.
constexpr std::size_t MaxVertices = 2'000'000;

constexpr const char* DefaultSkin = "default";

/// Reads the numbers of an array one by one.
class NumberSequence {
 public:
  explicit NumberSequence(const Json& numbers) : numbers(numbers) {}

  bool IsAtEnd() const { return position >= numbers.size(); }
  float Next() {
    if (IsAtEnd()) throw FileFormatError("a shape with too few numbers");
    return ToNumber(numbers[position++]);
  }

 private:
  const Json& numbers;
  std::size_t position = 0;
};

class SkinReader {
 public:
  explicit SkinReader(SpineModelBuilder& builder) : builder(builder) {}

  /// Reads all skins. A skin provides the attachments, such as images, that the slots of a character show.
  void Read(const Json& skins) {
    AddSkins(skins);
    for (const Json& skin : skins) {
      const int index = FindIndex(builder.skins, Text(skin, "name"));
      ReadBonesAndConstraints(skin, builder.model.skins[index]);
      ReadAttachments(Members(skin, "attachments"), index);
    }
    ResolveLinkedMeshes();
    for (const auto& [key, attachment] : builder.attachments)
      builder.model.skins[key.skin].entries.push_back({key.slot, key.nameIndex, attachment});
  }

 private:
  using AttachmentKey = SpineModelBuilder::AttachmentKey;

  /// A mesh that reuses the vertices and triangles of another mesh, its parent.
  struct LinkedMesh {
    AttachmentKey key, parent;
    std::shared_ptr<Attachment> mesh;
    const SpineAtlas::Region* region;
    /// Whether animations that deform the parent deform this mesh as well.
    bool inheritsDeform;
  };

  /// Adds all skins before their content is read: linked meshes may refer to a later skin.
  void AddSkins(const Json& skins) {
    // The model expects the default skin first.
    AddSkin(DefaultSkin);
    for (const Json& skin : skins) {
      const std::string name = Text(skin, "name");
      if (!builder.skins.contains(name)) AddSkin(name);
    }
  }

  void AddSkin(const std::string& name) {
    builder.skins.emplace(name, static_cast<int>(builder.model.skins.size()));
    builder.model.skins.push_back({.name = name});
  }

  /// Reads the bones and constraints that the skin activates.
  void ReadBonesAndConstraints(const Json& json, Skin& skin) {
    for (const Json& bone : List(json, "bones"))
      skin.bones.push_back(FindIndex(builder.bones, bone.get<std::string>()));
    for (const char* kind : {"ik", "transform", "path"}) {
      for (const Json& name : List(json, kind))
        skin.constraints.push_back(FindIndex(builder.constraints, kind + name.get<std::string>()));
    }
  }

  void ReadAttachments(const Json& slots, int skin) {
    for (const auto& [slotName, attachments] : slots.items()) {
      const int slot = FindIndex(builder.slots, slotName);
      for (const auto& [name, json] : attachments.items())
        ReadAttachment({skin, slot, builder.FindOrAddAttachmentName(slot, name)}, name, json);
    }
  }

  /// Reads an attachment: an image, mesh, clipping polygon or path that a slot can show.
  void ReadAttachment(const AttachmentKey& key, const std::string& defaultName, const Json& json) {
    auto attachment = std::make_shared<Attachment>();
    attachment->name = Text(json, "name", defaultName);
    attachment->color = ToColor(Text(json, "color", "ffffffff"));
    attachment->deformId = nextDeformId++;
    const std::string type = Text(json, "type", "region");
    if (type == "linkedmesh") return AddLinkedMesh(key, json, std::move(attachment));
    if (type == "region") {
      ReadRegion(json, key.slot, *attachment);
    } else if (type == "mesh") {
      ReadMesh(json, key.slot, *attachment);
    } else if (type == "clipping") {
      ReadClipping(json, key.slot, *attachment);
    } else if (type == "path") {
      ReadPath(json, key.slot, *attachment);
    } else {
      // Other types, such as bounding boxes, aren't drawn.
      return;
    }
    builder.attachments[key] = std::move(attachment);
  }

  const SpineAtlas::Region& FindRegion(const Json& json, const std::string& defaultPath) const {
    const std::string path = Text(json, "path", defaultPath);
    const auto region = builder.atlas.regions.find(path);
    if (region == builder.atlas.regions.end())
      throw FileFormatError("the atlas has no image \"" + path + "\"");
    return region->second;
  }

  /// Reads a plain image: a rectangle that is attached to the bone of its slot.
  void ReadRegion(const Json& json, int slot, Attachment& attachment) {
    const SpineAtlas::Region& region = FindRegion(json, attachment.name);
    const Vec2 size{Number(json, "width"), Number(json, "height")};
    const Vec2 position{Number(json, "x"), Number(json, "y")};
    const Vec2 scale{Number(json, "scaleX", 1), Number(json, "scaleY", 1)};
    const Affine toBone =
        Affine::FromPositionRotationScale(position, Number(json, "rotation") * RadiansPerDegree, scale);

    // These are image coordinates, in which y points down.
    const auto [left, top] = region.upperLeft;
    const auto [right, bottom] = region.lowerRight;
    Shape shape;
    for (const Vec2 corner : {Vec2{left, bottom}, {right, bottom}, {right, top}, {left, top}}) {
      const Vec2 fromCenter{(corner.x - 0.5F) * size.x, (0.5F - corner.y) * size.y};
      shape.influences.push_back(
          {.bone = builder.model.slots[slot].bone, .position = toBone.Apply(fromCenter)});
      attachment.uvs.push_back(region.toPage.Apply(corner));
    }
    shape.triangles = {0, 1, 2, 2, 3, 0};
    attachment.page = region.page;
    attachment.shape = std::make_shared<const Shape>(std::move(shape));
    CheckVertexLimit(attachment.uvs.size());
  }

  /// Reads a mesh: an image that consists of triangles, so that bones and animations can bend it.
  void ReadMesh(const Json& json, int slot, Attachment& attachment) {
    const Json& numbers = List(json, "uvs");
    std::vector<Vec2> uvs;
    for (std::size_t i = 0; i + 1 < numbers.size(); i += 2)
      uvs.push_back({ToNumber(numbers[i]), ToNumber(numbers[i + 1])});
    auto shape = ReadVertices(json, slot, uvs.size());
    for (const Json& corner : List(json, "triangles")) {
      const float vertex = ToNumber(corner);
      Expect(vertex >= 0 && vertex <= 65'535, "triangles with points that aren't there");
      shape->triangles.push_back(static_cast<std::uint16_t>(vertex));
    }
    SetTexture(FindRegion(json, attachment.name), uvs, attachment);
    // Keep the texture coordinates for linked meshes, which use them with a different image.
    meshUvs[shape.get()] = std::move(uvs);
    attachment.shape = std::move(shape);
  }

  void ReadClipping(const Json& json, int slot, Attachment& attachment) {
    attachment.kind = Attachment::Kind::Clipping;
    attachment.shape = ReadVertices(json, slot, ReadVertexCount(json));
    if (const Json* end = Find(json, "end"))
      attachment.lastClipped = FindIndex(builder.slots, end->get<std::string>());
  }

  void ReadPath(const Json& json, int slot, Attachment& attachment) {
    attachment.kind = Attachment::Kind::Path;
    attachment.shape = ReadVertices(json, slot, ReadVertexCount(json));
    attachment.isClosed = Flag(json, "closed", false);
    attachment.hasConstantSpeed = Flag(json, "constantSpeed", true);
    attachment.lengths = Numbers(json, "lengths");
  }

  /// Sets the atlas page and the texture coordinates of a mesh. `uvs`: texture coordinates relative to the
  /// image.
  static void SetTexture(const SpineAtlas::Region& region, const std::vector<Vec2>& uvs,
                         Attachment& attachment) {
    attachment.page = region.page;
    for (const Vec2 uv : uvs) attachment.uvs.push_back(region.toPage.Apply(uv));
  }

  static std::size_t ReadVertexCount(const Json& json) {
    return static_cast<std::size_t>(std::clamp(Number(json, "vertexCount"), 0.0F, 1e6F));
  }

  /// Reads the "vertices" of a shape. There are two formats, which can only be distinguished by their length:
  ///  - x, y of each vertex; all vertices are attached to the bone of the slot
  ///  - for each vertex the number of its bones, followed by bone, x, y, weight for each of these bones
  std::shared_ptr<Shape> ReadVertices(const Json& json, int slot, std::size_t vertexCount) {
    const Json& numbers = List(json, "vertices");
    const bool isWeighted = numbers.size() > 2 * vertexCount;
    auto shape = std::make_shared<Shape>();
    NumberSequence sequence(numbers);
    while (!sequence.IsAtEnd()) {
      if (isWeighted) {
        ReadWeightedVertex(sequence, *shape);
      } else {
        const float x = sequence.Next(), y = sequence.Next();
        shape->influences.push_back({.bone = builder.model.slots[slot].bone, .position = {x, y}});
      }
    }
    if (shape->VertexCount() != vertexCount) throw FileFormatError("a shape with too few or too many points");
    CheckVertexLimit(vertexCount);
    return shape;
  }

  /// Reads a vertex that several bones can move, each with its own weight.
  static void ReadWeightedVertex(NumberSequence& sequence, Shape& shape) {
    constexpr float MaxInfluences = 1000;
    const float influenceCount = sequence.Next();
    if (influenceCount < 0 || influenceCount > MaxInfluences)
      throw FileFormatError("a point with too many bones");
    shape.influenceCounts.push_back(static_cast<std::uint16_t>(influenceCount));
    for (int i = 0; i < shape.influenceCounts.back(); ++i) {
      const float bone = sequence.Next(), x = sequence.Next(), y = sequence.Next(), weight = sequence.Next();
      // Replace invalid indices with -1, so that `Model::FinishLoading` reports them.
      const bool fitsInteger = bone >= 0 && bone < 1e6F;
      shape.influences.push_back({fitsInteger ? static_cast<int>(bone) : -1, weight, {x, y}});
    }
  }

  /// Adds a mesh that reuses the vertices of another mesh. `ResolveLinkedMeshes` completes it later.
  void AddLinkedMesh(const AttachmentKey& key, const Json& json, std::shared_ptr<Attachment> mesh) {
    const int parentSkin = FindIndex(builder.skins, Text(json, "skin", DefaultSkin));
    const int parentName = builder.FindOrAddAttachmentName(key.slot, Text(json, "parent"));
    const SpineAtlas::Region& region = FindRegion(json, mesh->name);
    linkedMeshes.push_back({.key = key,
                            .parent = {parentSkin, key.slot, parentName},
                            .mesh = std::move(mesh),
                            .region = &region,
                            .inheritsDeform = Flag(json, "deform", true)});
  }

  /// Completes the linked meshes, which reuse the vertices of another mesh (their parent) with a different
  /// image. This must happen after all other meshes have been read, as a parent may come later in the file.
  /// If the parent is a linked mesh itself, it must be completed first, which can take several rounds.
  void ResolveLinkedMeshes() {
    constexpr int MaxRounds = 10;
    for (int round = 0; round < MaxRounds && !linkedMeshes.empty(); ++round) {
      std::vector<LinkedMesh> unresolved;
      for (LinkedMesh& linked : linkedMeshes) {
        const auto parent = builder.attachments.find(linked.parent);
        if (parent == builder.attachments.end()) {
          unresolved.push_back(std::move(linked));
        } else {
          CompleteLinkedMesh(linked, *parent->second);
        }
      }
      linkedMeshes = std::move(unresolved);
    }
    if (!linkedMeshes.empty())
      throw FileFormatError("mesh \"" + linkedMeshes.front().mesh->name + "\" is linked to a missing mesh");
  }

  void CompleteLinkedMesh(LinkedMesh& linked, const Attachment& parent) {
    const auto uvs = meshUvs.find(parent.shape.get());
    if (uvs == meshUvs.end())
      throw FileFormatError("mesh \"" + linked.mesh->name + "\" is linked to something that isn't a mesh");
    CheckVertexLimit(uvs->second.size());
    linked.mesh->shape = parent.shape;
    if (linked.inheritsDeform) linked.mesh->deformId = parent.deformId;
    SetTexture(*linked.region, uvs->second, *linked.mesh);
    builder.attachments[linked.key] = std::move(linked.mesh);
  }

  /// Throws if the new vertices exceed the limit for the whole file.
  void CheckVertexLimit(std::size_t newVertices) {
    totalVertices += newVertices;
    if (totalVertices > MaxVertices) throw FileFormatError("too many points");
  }

  SpineModelBuilder& builder;
  std::vector<LinkedMesh> linkedMeshes;
  /// The texture coordinates of each mesh, relative to its image. Linked meshes use them with a different
  /// image.
  std::unordered_map<const Shape*, std::vector<Vec2>> meshUvs;
  int nextDeformId = 0;
  std::size_t totalVertices = 0;
};

}  // namespace

void ReadSkins(const Json& skins, SpineModelBuilder& builder) {
  SkinReader(builder).Read(skins);
}

}  // namespace Plotvane::Skeletons
