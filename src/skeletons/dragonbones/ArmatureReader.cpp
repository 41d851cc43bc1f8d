#include "skeletons/dragonbones/ArmatureReader.h"

#include <ranges>

#include "skeletons/BoneSpace.h"

namespace Plotvane::Skeletons::Dragonbones {
namespace {

/// Number of values of a transformation matrix in the file.
constexpr std::size_t MatrixSize = 6;

/// Reads position, rotation, scale and shear. Converts them from y down and clockwise angles to y up and
/// counterclockwise angles.
BonePose ReadPose(const Json* transform) {
  if (!transform) return {};
  // "skY" is the rotation of the x axis, "skX" that of the y axis.
  const float rotation = Number(*transform, "skY"), skew = Number(*transform, "skX") - rotation;
  return {.x = Number(*transform, "x"),
          .y = -Number(*transform, "y"),
          .rotation = -rotation,
          .scaleX = Number(*transform, "scX", 1),
          .scaleY = Number(*transform, "scY", 1),
          .shearY = -skew};
}

Affine ToAffine(const BonePose& pose) {
  Affine transform = ComputeAxes(pose);
  transform.x = pose.x;
  transform.y = pose.y;
  return transform;
}

/// Reads the matrix that begins at `numbers[first]`, and converts it from y down to y up.
Affine ReadMatrix(const std::vector<float>& numbers, std::size_t first) {
  const float* const matrix = numbers.data() + first;
  return {matrix[0], -matrix[1], -matrix[2], matrix[3], matrix[4], -matrix[5]};
}

InheritMode ReadInheritMode(const Json& bone) {
  const bool inheritsRotation = Flag(bone, "inheritRotation", true);
  const bool inheritsScale = Flag(bone, "inheritScale", true);
  if (!inheritsRotation) return inheritsScale ? InheritMode::NoRotation : InheritMode::Nothing;
  if (inheritsScale) return InheritMode::All;
  return Flag(bone, "inheritReflection", true) ? InheritMode::NoScale : InheritMode::NoScaleOrReflection;
}

BlendMode ReadBlendMode(const std::string& name) {
  if (name == "add") return BlendMode::Additive;
  if (name == "multiply") return BlendMode::Multiply;
  if (name == "screen") return BlendMode::Screen;
  return BlendMode::Normal;
}

/// For each bone, returns the index of its parent in the file's list of bones, or -1 if it has no parent.
std::vector<int> FindParents(const Json& bones) {
  IndexByName indices;
  for (std::size_t i = 0; i < bones.size(); ++i)
    indices.try_emplace(Text(bones[i], "name"), static_cast<int>(i));

  std::vector<int> parents;
  for (const Json& bone : bones) {
    const std::string name = Text(bone, "parent");
    if (name.empty()) {
      parents.push_back(-1);
      continue;
    }
    parents.push_back(FindIndex(name, indices));
    Expect(parents.back() >= 0, "unknown bone \"" + name + "\"");
  }
  return parents;
}

/// Returns all bones in an order in which parents come before their children.
std::vector<int> SortParentsFirst(const std::vector<int>& parents) {
  std::vector<int> order;
  std::vector<char> isSorted(parents.size());
  for (int i = 0; i < static_cast<int>(parents.size()); ++i) {
    // The bone and its ancestors, except those that are already in `order`.
    std::vector<int> newBones;
    for (int bone = i; bone >= 0 && !isSorted[bone]; bone = parents[bone]) {
      const bool isCycle = newBones.size() == parents.size();
      Expect(!isCycle, "a bone is its own ancestor");
      newBones.push_back(bone);
    }
    for (const int bone : std::views::reverse(newBones)) {
      order.push_back(bone);
      isSorted[bone] = true;
    }
  }
  return order;
}

/// Returns the skin called "default" or without a name, otherwise the first one; null if there are no skins.
const Json* FindDefaultSkin(const Json& skins) {
  for (const Json& skin : skins) {
    const std::string name = Text(skin, "name");
    if (name.empty() || name == "default") return &skin;
  }
  return skins.empty() ? nullptr : &skins.front();
}

/// Whether a display reuses the mesh of another display with a different image. "share" is the name of the
/// other display.
bool IsLinkedMesh(const Json& display) {
  return Text(display, "type") == "mesh" && Find(display, "share");
}

std::vector<Vec2> ReadPoints(const Json& source, std::string_view member) {
  const std::vector<float> numbers = Numbers(source, member);
  Expect(numbers.size() % 2 == 0, "a point of a mesh has no y coordinate");
  std::vector<Vec2> points;
  for (std::size_t i = 0; i < numbers.size(); i += 2) points.push_back({numbers[i], numbers[i + 1]});
  return points;
}

std::vector<std::uint16_t> ReadTriangles(const Json& source, std::size_t vertexCount) {
  constexpr float MaxVertices = 65'536;
  std::vector<std::uint16_t> triangles;
  for (const float vertex : Numbers(source, "triangles")) {
    const bool isValid = vertex >= 0 && vertex < static_cast<float>(vertexCount) && vertex < MaxVertices;
    Expect(isValid, "a triangle of a mesh refers to an unknown vertex");
    triangles.push_back(static_cast<std::uint16_t>(vertex));
  }
  return triangles;
}

/// Reads a list of numbers one by one.
class NumberReader {
 public:
  explicit NumberReader(const std::vector<float>& numbers) : numbers(numbers) {}

  float Next() {
    Expect(position < numbers.size(), "a mesh has too few weights");
    return numbers[position++];
  }

 private:
  const std::vector<float>& numbers;
  std::size_t position = 0;
};

/// Returns the animation that an armature plays while it is nested in another one.
const Animation* FindDefaultAnimation(const Json& armature, const Model& skeleton) {
  const Json& actions = List(armature, "defaultActions");
  const std::string name = actions.empty() ? "" : Text(actions[0], "gotoAndPlay");
  if (const Animation* const animation = skeleton.FindAnimation(name)) return animation;
  return skeleton.animations.empty() ? nullptr : &skeleton.animations.front();
}

}  // namespace

int FindIndex(const std::string& name, const IndexByName& indices) {
  const auto found = indices.find(name);
  return found == indices.end() ? -1 : found->second;
}

const Attachment* FindMesh(const std::vector<Display>& displays, std::string_view name) {
  for (const Display& display : displays) {
    if (display.mesh && display.name == name) return display.mesh.get();
  }
  return nullptr;
}

// Converts a color transform, which has a factor and an offset for each channel, to a two-color tint. The
// dark color is the offset. The light color is the sum of the factor and the offset.
SlotPose ReadSlotPose(const Json& color) {
  const auto factor = [&](const char* name) { return Number(color, name, 100) / 100; };
  const auto offset = [&](const char* name) { return Number(color, name) / 255; };
  const float r = offset("rO"), g = offset("gO"), b = offset("bO");
  return {.r = factor("rM") + r,
          .g = factor("gM") + g,
          .b = factor("bM") + b,
          .a = factor("aM") + offset("aO"),
          .darkR = r,
          .darkG = g,
          .darkB = b};
}

ConstraintPose ReadIkPose(const Json& constraint) {
  // The positive direction is clockwise in the file, but counterclockwise in the skeleton.
  const bool bendsClockwise = Flag(constraint, "bendPositive", true);
  return {.mix = Number(constraint, "weight", 1), .bendsPositive = bendsClockwise ? 0.0F : 1.0F};
}

void AnimationSizeLimit::AddValues(std::size_t valueCount) {
  constexpr std::size_t MaxValues = 10'000'000;
  totalCount += valueCount;
  Expect(totalCount <= MaxValues, "the animations are too large");
}

// Reads an armature: a character, or a part of a character with its own animations.
std::shared_ptr<ArmatureModel> ArmatureReader::Read() {
  Expect(frameRate > 0, "the frame rate must be above 0");
  armature->name = Text(data, "name");
  // The order matters: later parts refer to earlier ones.
  ReadBones();
  ReadSlots();
  ReadIkConstraints();
  ReadSlotDisplays();
  for (const Json& animation : List(data, "animation")) ReadAnimation(animation);
  const std::string error = skeleton.FinishLoading();
  Expect(error.empty(), error);
  armature->skeleton = std::make_shared<Model>(std::move(skeleton));
  armature->defaultAnimation = FindDefaultAnimation(data, *armature->skeleton);
  return armature;
}

int ArmatureReader::ReadBoneIndex(const Json& object, std::string_view member) const {
  const std::string name = Text(object, member);
  const int bone = FindIndex(name, boneByName);
  Expect(bone >= 0, "unknown bone \"" + name + "\"");
  return bone;
}

int ArmatureReader::ToSkeletonBoneIndex(float indexInFile) const {
  const bool isValid = indexInFile >= 0 && indexInFile < static_cast<float>(boneByIndexInFile.size());
  Expect(isValid, "a mesh is attached to an unknown bone");
  return boneByIndexInFile[static_cast<std::size_t>(indexInFile)];
}

// Reads the bones. The file lists them in any order, but the skeleton needs parents before their children.
void ArmatureReader::ReadBones() {
  const Json& sources = List(data, "bone");
  const std::vector<int> parents = FindParents(sources);
  boneByIndexInFile.resize(sources.size());
  for (const int indexInFile : SortParentsFirst(parents)) {
    const Json& source = sources[indexInFile];
    const std::string name = Text(source, "name");
    const int bone = static_cast<int>(skeleton.bones.size());
    boneByIndexInFile[indexInFile] = bone;
    boneByName.try_emplace(name, bone);

    const int parentInFile = parents[indexInFile];
    skeleton.bones.push_back({.name = name,
                              .parent = parentInFile < 0 ? -1 : boneByIndexInFile[parentInFile],
                              .length = Number(source, "length"),
                              .inheritMode = ReadInheritMode(source),
                              .inheritsPosition = Flag(source, "inheritTranslation", true),
                              .setupPose = ReadPose(Find(source, "transform"))});
  }
}

// Reads the slots: the layers of the character, each of which is attached to a bone.
void ArmatureReader::ReadSlots() {
  for (const Json& source : List(data, "slot")) {
    slotByName.try_emplace(Text(source, "name"), static_cast<int>(skeleton.slots.size()));
    Slot& slot = skeleton.slots.emplace_back();
    slot.name = Text(source, "name");
    slot.bone = ReadBoneIndex(source, "parent");
    slot.blend = ReadBlendMode(Text(source, "blendMode"));
    if (const Json* color = Find(source, "color")) slot.setupPose = ReadSlotPose(*color);
    armature->setupDisplays.push_back(Integer(source, "displayIndex"));
  }
}

// Reads the constraints for inverse kinematics. Each rotates a bone towards a target. If "chain" is set, it
// also rotates the bone's parent (two-bone IK).
void ArmatureReader::ReadIkConstraints() {
  for (const Json& source : List(data, "ik")) {
    Constraint& constraint = skeleton.constraints.emplace_back();
    constraint.name = Text(source, "name");
    constraint.target = ReadBoneIndex(source, "target");
    const int bone = ReadBoneIndex(source, "bone"), parent = skeleton.bones[bone].parent;
    const bool rotatesParent = Integer(source, "chain") > 0 && parent >= 0;
    if (rotatesParent) constraint.bones.push_back(parent);
    constraint.bones.push_back(bone);
    constraint.setupPose = ReadIkPose(source);
    constraint.kind = IkConstraint{};
  }
}

// Reads the displays of all slots: the images, meshes and nested armatures that a slot can show. Only the
// default skin of an armature is used.
void ArmatureReader::ReadSlotDisplays() {
  armature->displays.resize(skeleton.slots.size());
  const Json* const skin = FindDefaultSkin(List(data, "skin"));
  if (!skin) return;
  armature->hasSkin = true;
  skeleton.skins.emplace_back();
  for (const Json& source : List(*skin, "slot")) {
    const int slot = FindIndex(Text(source, "name"), slotByName);
    // If the skin lists a slot twice, only the first entry is used.
    if (slot < 0 || !armature->displays[slot].empty()) continue;
    const Json& displays = List(source, "display");
    for (const Json& display : displays) ReadSlotDisplay(display, slot);
    ReadLinkedMeshes(displays, slot);
  }
}

// Reads a display: an image, mesh or nested armature that the slot can show.
void ArmatureReader::ReadSlotDisplay(const Json& source, int slot) {
  Display& display = armature->displays[slot].emplace_back();
  display.name = Text(source, "name");
  display.contentName = Text(source, "path", display.name);
  display.toBone = ToAffine(ReadPose(Find(source, "transform")));
  if (const Json* pivot = Find(source, "pivot"))
    display.pivot = {Number(*pivot, "x", 0.5F), Number(*pivot, "y", 0.5F)};
  skeleton.slots[slot].attachments.push_back(display.name);

  const std::string type = Text(source, "type", "image");
  if (type == "image") display.kind = Display::Kind::Image;
  if (type == "armature") display.kind = Display::Kind::Armature;
  // `ReadLinkedMeshes` sets linked meshes later, when the meshes that they reuse have been read.
  if (type == "mesh" && !IsLinkedMesh(source)) SetDisplayMesh(display, slot, ReadMesh(source, slot, display));
}

void ArmatureReader::SetDisplayMesh(Display& display, int slot, const AttachmentPtr& mesh) {
  display.kind = Display::Kind::Mesh;
  display.mesh = mesh;
  const auto index = &display - armature->displays[slot].data();
  skeleton.skins[0].entries.push_back({slot, static_cast<int>(index), mesh});
}

// Reads a mesh: its vertices, texture coordinates and triangles, and the bones that move it.
AttachmentPtr ArmatureReader::ReadMesh(const Json& source, int slot, const Display& display) {
  std::vector<Vec2> vertices = ReadPoints(source, "vertices"), uvs = ReadPoints(source, "uvs");
  Expect(uvs.size() == vertices.size(), "a mesh has vertices without texture coordinates");
  // y points down in the file, but up in the skeleton.
  for (Vec2& vertex : vertices) vertex.y = -vertex.y;
  for (Vec2& uv : uvs) uv.y = 1 - uv.y;

  const auto shape = std::make_shared<Shape>();
  shape->triangles = ReadTriangles(source, vertices.size());
  const int slotBone = skeleton.slots[slot].bone;
  BindPose bindPose = AttachToBones(source, vertices, slotBone, display.toBone, *shape);

  const auto mesh = std::make_shared<Attachment>();
  mesh->name = display.name;
  mesh->shape = shape;
  mesh->uvs = std::move(uvs);
  // Animations that deform the mesh need its bind pose.
  mesh->deformId = RegisterDeformableMesh(std::move(bindPose));
  return mesh;
}

// Attaches the vertices of a mesh to bones. In a weighted mesh, several bones can move each vertex. Any other
// mesh moves only with the bone of its slot. Returns the transform from mesh space to the space of each bone.
BindPose ArmatureReader::AttachToBones(const Json& source, const std::vector<Vec2>& vertices, int slotBone,
                                       const Affine& toSlotBone, Shape& shape) const {
  const bool isWeighted = !List(source, "weights").empty();
  if (isWeighted) {
    BindPose bindPose = ReadBindPose(source);
    ReadWeights(source, vertices, bindPose, shape);
    return bindPose;
  }
  for (const Vec2 vertex : vertices)
    shape.influences.push_back({.bone = slotBone, .position = toSlotBone.Apply(vertex)});
  return {{slotBone, toSlotBone}};
}

int ArmatureReader::RegisterDeformableMesh(BindPose bindPose) {
  bindPoses.push_back(std::move(bindPose));
  return static_cast<int>(bindPoses.size()) - 1;
}

// Reads the bind pose of a mesh: the transforms that the mesh and its bones had when the mesh was bound to
// them. Format:
//
//   "slotPose": [a, b, c, d, x, y]
//   "bonePose": [bone, a, b, c, d, x, y, bone, a, b, c, d, x, y, ...]
//
// "slotPose" is the matrix that converts from mesh space to armature space. "bonePose" contains the index of
// each bone, followed by the matrix that converts from the space of this bone to armature space.
BindPose ArmatureReader::ReadBindPose(const Json& source) const {
  constexpr std::size_t BonePoseSize = 1 + MatrixSize;
  const std::vector<float> slotPose = Numbers(source, "slotPose"), bonePoses = Numbers(source, "bonePose");
  const bool isComplete = slotPose.size() == MatrixSize && bonePoses.size() % BonePoseSize == 0;
  Expect(isComplete, "a weighted mesh lacks its bind pose");

  const Affine meshToArmature = ReadMatrix(slotPose, 0);
  BindPose bindPose;
  for (std::size_t i = 0; i < bonePoses.size(); i += BonePoseSize) {
    const Affine boneToArmature = ReadMatrix(bonePoses, i + 1);
    const std::optional<Affine> armatureToBone = boneToArmature.Inverse();
    Expect(armatureToBone.has_value(), "a mesh is bound to a bone with scale 0");
    bindPose[ToSkeletonBoneIndex(bonePoses[i])] = *armatureToBone * meshToArmature;
  }
  return bindPose;
}

// Reads the skinning weights: which bones move each vertex. For each vertex, "weights" contains the number of
// bones, followed by the index and the weight of each bone.
//
// Example: [2, 5, 0.75, 6, 0.25, 1, 5, 1]. Two bones move the first vertex: bone 5 with a weight of 0.75 and
// bone 6 with 0.25. Only bone 5 moves the second vertex.
void ArmatureReader::ReadWeights(const Json& source, const std::vector<Vec2>& vertices,
                                 const BindPose& bindPose, Shape& shape) const {
  const std::vector<float> numbers = Numbers(source, "weights");
  NumberReader weights(numbers);
  for (const Vec2 vertex : vertices) {
    const float boneCount = weights.Next();
    Expect(boneCount >= 0 && boneCount <= 65'535, "a vertex of a mesh has an invalid number of bones");
    shape.influenceCounts.push_back(static_cast<std::uint16_t>(boneCount));
    for (int i = 0; i < shape.influenceCounts.back(); ++i) {
      const int bone = ToSkeletonBoneIndex(weights.Next());
      const float weight = weights.Next();
      const auto meshToBone = bindPose.find(bone);
      Expect(meshToBone != bindPose.end(), "a weighted mesh lacks the bind pose of a bone");
      const Vec2 positionInBoneSpace = meshToBone->second.Apply(vertex);
      shape.influences.push_back({bone, weight, positionInBoneSpace});
    }
  }
}

// Reads the linked meshes of a slot. A linked mesh has the same vertices as another mesh, but a different
// image.
void ArmatureReader::ReadLinkedMeshes(const Json& displayList, int slot) {
  std::vector<Display>& displays = armature->displays[slot];
  for (std::size_t i = 0; i < displays.size(); ++i) {
    const Json& source = displayList[i];
    if (!IsLinkedMesh(source)) continue;
    const std::string originalName = Text(source, "share");
    const Attachment* const original = FindMesh(displays, originalName);
    Expect(original != nullptr, "unknown mesh \"" + originalName + "\"");

    const auto mesh = std::make_shared<Attachment>(*original);
    mesh->name = displays[i].name;
    // Animations refer to meshes by their `deformId`. By default, the copy has the same one as the original,
    // so that the same animations deform both.
    const bool sharesDeformation = Flag(source, "inheritDeform", true);
    if (!sharesDeformation) mesh->deformId = RegisterDeformableMesh(bindPoses[original->deformId]);
    SetDisplayMesh(displays[i], slot, mesh);
  }
}

}  // namespace Plotvane::Skeletons::Dragonbones
