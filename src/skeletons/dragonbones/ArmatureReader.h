#pragma once

#include <map>
#include <string>
#include <vector>

#include "skeletons/dragonbones/ArmatureFile.h"
#include "skeletons/dragonbones/Frames.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Indices of bones or slots by name. If several have the same name, the first one counts.
using IndexByName = std::map<std::string, int, std::less<>>;
/// Returns -1 if the name is unknown.
int FindIndex(const std::string& name, const IndexByName& indices);

/// Converts a color of the file, which has a factor and an offset for each channel. The offset also brightens
/// black.
SlotPose ReadColor(const Json& color);
ConstraintPose ReadIkPose(const Json& constraint);

/// Limits the memory for animations: a small file can describe very many values, because each key of a mesh
/// deformation or draw order is expanded to the whole mesh or to all slots.
class AnimationDataLimit {
 public:
  /// Throws a FileFormatError if there are too many values.
  void Add(std::size_t valueCount);

 private:
  std::size_t total = 0;
};

/// Reads an armature of a skeleton file. The file has y down and clockwise angles; they are converted to y up
/// and counter-clockwise angles as they are read.
///
/// Animations are in AnimationReader.cpp.
class ArmatureReader {
 public:
  /// `frameRate` applies if the armature doesn't have its own.
  ArmatureReader(const Json& data, float frameRate)
      : data(data), frameRate(Number(data, "frameRate", frameRate)) {}

  /// Throws a FileFormatError. Can be called once.
  std::shared_ptr<ArmatureModel> Read();

 private:
  /// Returns the index of the bone whose name `object` contains in this member. Throws if there is no such
  /// bone.
  int FindBone(const Json& object, std::string_view member) const;
  /// Converts a bone index of the file to that of the model. Throws if it is invalid.
  int ToModelBone(float fileIndex) const;

  // Bones, slots and displays.
  void ReadBones();
  void ReadSlots();
  void ReadIkConstraints();
  void ReadDisplays();
  void ReadDisplay(const Json& source, int slot);
  AttachmentPtr ReadMesh(const Json& source, int slot, const Display& display);
  /// Reads where a weighted mesh and its bones were when the mesh was bound to them. Returns the transforms
  /// from the mesh's coordinates to those of each bone.
  std::map<int, Affine> ReadBindPose(const Json& source) const;
  void ReadWeights(const Json& source, const std::vector<Vec2>& vertices,
                   const std::map<int, Affine>& toBones, Shape& shape) const;
  /// Reads the linked meshes of a slot, which show another image on the mesh of another display.
  void ReadLinkedMeshes(const Json& sources, int slot);
  /// `display` must belong to the slot.
  void SetMesh(Display& display, int slot, const AttachmentPtr& mesh);

  // Animations.
  void ReadAnimation(const Json& source);
  void ReadBoneFrames(const Json& source, Animation& animation);
  void ReadSlotFrames(const Json& source, Animation& animation, std::vector<SlotDisplay>& constantDisplays);
  void ReadDisplayFrames(const Json& list, const char* member, int slot, Animation& animation,
                         std::vector<SlotDisplay>& constantDisplays);
  void ReadColorFrames(const Json& list, int slot, Animation& animation);
  void ReadIkFrames(const Json& source, Animation& animation);
  void ReadDeformFrames(const Json& source, Animation& animation);
  void ReadDrawOrders(const Json& source, Animation& animation);

  const Json& data;
  const float frameRate;
  std::shared_ptr<ArmatureModel> armature = std::make_shared<ArmatureModel>();
  Model model;
  IndexByName boneIndices, slotIndices;
  /// The model's index of each bone of the file. The model lists parents before their children.
  std::vector<int> modelBones;
  /// For each `Attachment::deformId`, the transforms from the mesh's coordinates to those of the bones that
  /// move it.
  std::vector<std::map<int, Affine>> meshToBones;
  AnimationDataLimit dataLimit;
};

}  // namespace Plotvane::Skeletons::Dragonbones
