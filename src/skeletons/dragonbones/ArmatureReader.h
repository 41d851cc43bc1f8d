#pragma once

#include <map>
#include <string>
#include <vector>

#include "skeletons/dragonbones/ArmatureFile.h"
#include "skeletons/dragonbones/Frames.h"

namespace Plotvane::Skeletons::Dragonbones {

/// A file multiplies colours and adds to them afterwards, so that black may change too.
SlotPose ReadColor(const Json& color);
ConstraintPose ReadReach(const Json& reach);

/// Reads one armature of a file. The file counts y downwards and turns clockwise; all that leaves here counts
/// y upwards and turns counter-clockwise.
class ArmatureReader {
 public:
  /// `rate` is how many frames of the file last a second, unless the armature says so.
  ArmatureReader(const Json& data, float rate) : data(data), rate(Number(data, "frameRate", rate)) {}

  /// Throws a FileFormatError.
  std::shared_ptr<ArmatureModel> Read();

 private:
  /// The first thing of each name.
  using Numbered = std::map<std::string, int, std::less<>>;
  static int NumberOf(const std::string& name, const Numbered& names) {
    const auto found = names.find(name);
    return found == names.end() ? -1 : found->second;
  }

  // Bones, slots and what they can show.
  void ReadBones();
  void ReadSlots();
  void ReadReaches();
  void ReadDisplays();
  void ReadMesh(const Json& mesh, int slot, Display& display);
  void ShareMeshes(const Json& displays, int slot);

  // Animations.
  void ReadAnimation(const Json& source);
  void ReadBoneFrames(const Json& source, Animation& animation);
  void ReadSlotFrames(const Json& source, Animation& animation, std::vector<ShownDisplay>& starts);
  void ReadReachFrames(const Json& source, Animation& animation);
  void ReadMeshFrames(const Json& source, Animation& animation);
  void ReadDrawOrders(const Json& source, Animation& animation);

  int BoneOf(const Json& object, std::string_view member) const;
  /// Stops files that unfold to far more than they hold.
  void Count(std::size_t numbers);

  const Json& data;
  const float rate;
  std::shared_ptr<ArmatureModel> armature = std::make_shared<ArmatureModel>();
  Model model;
  Numbered boneNames, slotNames;
  /// For each bone of the file, its number in the model, where parents come first.
  std::vector<int> boneNumbers;
  /// For each mesh that can be deformed, by its number: from the file's points to the bones on which it
  /// hangs.
  std::vector<std::map<int, Affine>> meshSpaces;
  std::size_t counted = 0;
};

}  // namespace Plotvane::Skeletons::Dragonbones
