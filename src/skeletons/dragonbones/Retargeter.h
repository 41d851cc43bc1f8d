#pragma once

#include <vector>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Converts attachments of one skeleton so that they can be used with another skeleton.
class Retargeter {
 public:
  Retargeter(const Model& from, const Model& to);

  /// Copies an attachment, and attaches the copy to the bones of the new skeleton. The bones of a weighted
  /// mesh are replaced by those with the same names. Any other attachment is attached to `slotBone`, the bone
  /// of its new slot.
  AttachmentPtr Retarget(const Attachment& attachment, int slotBone) const;

 private:
  /// The bone of the new skeleton that replaces a bone of the old one.
  struct Replacement {
    int newBone = 0;
    /// The transform from the old bone's space to that of the new one.
    Affine toNewBone;
  };
  /// Finds the bone of the new skeleton that replaces `bone`. `replacements` must already contain the
  /// ancestors of `bone`.
  Replacement FindReplacement(const Bone& bone, const Model& to) const;
  std::shared_ptr<const Shape> RemapBones(Shape shape) const;

  /// The replacement for each bone of the old skeleton.
  std::vector<Replacement> replacements;
};

}  // namespace Plotvane::Skeletons::Dragonbones
