#pragma once

#include <memory>
#include <vector>

#include "skeletons/dragonbones/ArmatureFile.h"
#include "skeletons/dragonbones/AtlasFile.h"

namespace Plotvane::Skeletons::Dragonbones {

/// What the slots of an armature show, by slot and number of the display; null for what shows nothing itself.
using Displays = std::vector<std::vector<AttachmentPtr>>;

/// A skeleton file with its pictures: all that is needed to show its armatures, or to dress others in their
/// clothes. It never changes.
class DragonBonesData {
 public:
  /// An atlas with its picture.
  struct Atlas {
    std::shared_ptr<const AtlasFile> file;
    TexturePtr texture;
    /// In the units in which the file counts.
    Vec2 size;
  };

  /// Pictures are looked for in the first atlas first.
  DragonBonesData(std::shared_ptr<const ArmatureFile> file, const std::vector<Atlas>& atlases);

  const ArmatureFile& File() const { return *file; }
  /// Of an armature of the file.
  const Displays& DisplaysOf(const ArmatureModel& armature) const;

 private:
  std::shared_ptr<const ArmatureFile> file;
  /// In the order of the file.
  std::vector<Displays> displays;
};

}  // namespace Plotvane::Skeletons::Dragonbones
