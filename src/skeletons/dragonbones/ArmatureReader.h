#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "skeletons/dragonbones/ArmatureFile.h"
#include "skeletons/dragonbones/Frames.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Indices of bones or slots by name. If several have the same name, the first one is used.
using IndexByName = std::map<std::string, int, std::less<>>;
/// Finds the index of a name. Returns -1 if the name is unknown.
int FindIndex(const std::string& name, const IndexByName& indices);

/// Returns the mesh of the display with this name, or null if there is none.
const Attachment* FindMesh(const std::vector<Display>& displays, std::string_view name);

/// Converts a color transform, which has a factor and an offset for each channel, to the light and the dark
/// color of a slot.
SlotPose ReadSlotPose(const Json& color);
ConstraintPose ReadIkPose(const Json& constraint);

/// For each bone that moves a mesh, the transform from mesh space to bone space. The key is the bone's index.
using BindPose = std::map<int, Affine>;

/// Limits the size of all animations. A small malformed file could otherwise exhaust the memory: a key that
/// deforms a mesh can store offsets for the whole mesh, and a key that changes the draw order lists all
/// slots.
class AnimationSizeLimit {
 public:
  /// Adds `valueCount` to the total number of animation values. Throws a FileFormatError if it exceeds the
  /// limit.
  void AddValues(std::size_t valueCount);

 private:
  std::size_t totalCount = 0;
};

/// Reads an armature of a skeleton file. In the file, the y axis points down and angles are clockwise. In the
/// result, the y axis points up and angles are counterclockwise.
class ArmatureReader {
 public:
  /// `frameRate`: the default for armatures that don't specify one.
  ArmatureReader(const Json& data, float frameRate)
      : data(data), frameRate(Number(data, "frameRate", frameRate)) {}

  /// Throws a FileFormatError if the armature is invalid. Must be called only once.
  std::shared_ptr<ArmatureModel> Read();

 private:
  /// Reads the name of a bone from `object[member]`, and returns the index of the bone. Throws if there is no
  /// such bone.
  int ReadBoneIndex(const Json& object, std::string_view member) const;
  /// Converts a bone's index in the file to its index in `skeleton`. Throws if there is no such bone.
  int ToSkeletonBoneIndex(float indexInFile) const;

  void ReadBones();
  void ReadSlots();
  void ReadIkConstraints();
  void ReadSlotDisplays();
  void ReadSlotDisplay(const Json& source, int slot);
  AttachmentPtr ReadMesh(const Json& source, int slot, const Display& display);
  /// Stores the bind pose of a mesh, and returns a new `Attachment::deformId` for the mesh. The bind pose is
  /// needed to read animations that deform the mesh: their offsets are in mesh space, and must be converted
  /// to bone space.
  int RegisterDeformableMesh(BindPose bindPose);
  /// Sets the influences of `shape`, and returns the bind pose. `slotBone`: the bone of the mesh's slot.
  /// `toSlotBone`: the transform from mesh space to the space of that bone.
  BindPose AttachToBones(const Json& source, const std::vector<Vec2>& vertices, int slotBone,
                         const Affine& toSlotBone, Shape& shape) const;
  BindPose ReadBindPose(const Json& source) const;
  void ReadWeights(const Json& source, const std::vector<Vec2>& vertices, const BindPose& bindPose,
                   Shape& shape) const;
  void ReadLinkedMeshes(const Json& displayList, int slot);
  /// Sets the mesh of a display. The display must belong to `slot`.
  void SetDisplayMesh(Display& display, int slot, const AttachmentPtr& mesh);

  // The following functions are defined in AnimationReader.cpp.

  void ReadAnimation(const Json& source);
  void ReadBoneFrames(const Json& source, Animation& animation);
  void ReadSlotFrames(const Json& source, Animation& animation);
  void ReadSlotDisplayFrames(const Json& frameList, const char* displayIndexKey, int slot,
                             Animation& animation, std::vector<SlotDisplay>& constantDisplays);
  void ReadColorFrames(const Json& frameList, int slot, Animation& animation);
  void ReadIkFrames(const Json& source, Animation& animation);
  void ReadDeformFrames(const Json& source, Animation& animation);
  void ReadDrawOrders(const Json& source, Animation& animation);
  std::vector<std::uint16_t> ReadDrawOrder(const Json& frame);

  const Json& data;
  const float frameRate;
  std::shared_ptr<ArmatureModel> armature = std::make_shared<ArmatureModel>();
  /// The skeleton of the armature while it is being read.
  Model skeleton;
  IndexByName boneByName, slotByName;
  /// For each bone in the file, its index in `skeleton`.
  std::vector<int> boneByIndexInFile;
  /// The bind pose of each mesh that animations can deform, by `Attachment::deformId`.
  std::vector<BindPose> bindPoses;
  AnimationSizeLimit sizeLimit;
};

}  // namespace Plotvane::Skeletons::Dragonbones
