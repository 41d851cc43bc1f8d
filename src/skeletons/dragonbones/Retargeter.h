#pragma once

#include <vector>

#include "skeletons/Model.h"

namespace Plotvane::Skeletons::Dragonbones {

/// Transfers attachments from one skeleton to the bones of another.
class Retargeter {
 public:
  Retargeter(const Model& from, const Model& to);

  /// A shape with bones of its own finds them by name. Any other is attached to `bone`, the bone of its new
  /// slot.
  AttachmentPtr Retarget(const Attachment& attachment, int bone) const;

 private:
  /// For a bone that the other skeleton lacks, the next one above that it has.
  struct Place {
    int bone = 0;
    Affine toBone;
  };
  std::vector<Place> places;
};

}  // namespace Plotvane::Skeletons::Dragonbones
