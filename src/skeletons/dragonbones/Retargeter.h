#pragma once

#include <vector>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Transfers attachments from one skeleton to the bones of another.
class Retargeter {
 public:
  Retargeter(const Model& from, const Model& to);

  /// Bones of weighted meshes are matched by name. Other attachments are moved to `slotBone`, the bone of the
  /// new slot.
  AttachmentPtr Retarget(const Attachment& attachment, int slotBone) const;

 private:
  /// The bone of the new skeleton that replaces a bone of the old one.
  struct Replacement {
    int bone = 0;
    /// The transform from the old bone's space to that of the new one.
    Affine toBone;
  };
  /// For each bone of the old skeleton.
  std::vector<Replacement> replacements;
};

}  // namespace Plotvane::Skeletons::Dragonbones
